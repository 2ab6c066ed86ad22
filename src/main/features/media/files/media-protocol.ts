import type { SchemeHandler, Session } from '../../../../shell/index.ts'
import { desktopErrorCode, desktopTrace } from '../../../desktop/log/index.ts'
import type { ChatFiles } from './chat-files.ts'

/** Serves the media that were granted to a page. Gives back what ends it. */
export function installMediaProtocol(
  session: Pick<Session, 'handleScheme'>,
  files: Pick<ChatFiles, 'resource' | 'resourceAttempt'>,
): () => void {
  const handle: SchemeHandler = async ({ method, url, range }) => {
    if (method !== 'GET' && method !== 'HEAD') return { status: 405 }
    const attempt = files.resourceAttempt(url)
    try {
      const { bytes, mime, size, start, end, partial } = await files.resource(url, range)
      return {
        status: partial ? 206 : 200,
        headers: {
          'Content-Type': mime,
          'Content-Length': `${bytes.length}`,
          'Accept-Ranges': 'bytes',
          'Cache-Control': 'no-store',
          'X-Content-Type-Options': 'nosniff',
          'Access-Control-Allow-Origin': '*', // the window draws a film's frames
          ...(partial && { 'Content-Range': `bytes ${start}-${end - 1}/${size}` }),
        },
        body: method === 'GET' ? bytes : undefined,
      }
    } catch (error) {
      const code = desktopErrorCode(error, 'ERR_FILE_READ')
      const status = code === 'ERR_RANGE' ? 416 : 404
      if (attempt) desktopTrace('video.resource-failed', { attempt, code, status })
      console.warn('[desktop-files] resource_failed', { code })
      return { status }
    }
  }
  return session.handleScheme('quorl-media', handle)
}
