/*
 * Answers the 'chat-files' requests of a window, and opening a web link is the one operation it
 * carries out. A raw request is parsed, its session is checked against the owner, its address is
 * tested and normalised, and then the port opens it. Whatever throws on the way ends as a failure
 * with a code, so the page gets an answer instead of a rejection.
 */
import type { AppCore } from '@quorl/app-core/api'
import { FilePlatformError, fileError } from '@quorl/platform-desktop/files'
import type { DesktopSession, ErrorCode } from '../../../bridge/index.ts'
import { type FileRequest, parseFileRequest } from '../../../bridge/media/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DONE, failure, publicCode, type WindowFeature } from '../../ipc/index.ts'

export interface MediaPorts {
  readonly owner: DesktopOwner<AppCore>
  /** With the program that the user chose for web addresses. */
  openUrl(url: string): Promise<void>
}

/** What the page hears besides the codes of files. */
const PUBLIC: readonly ErrorCode[] = [
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_DESKTOP_STOPPED',
  'ERR_IPC_ARGUMENT',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
]

/** Nobody else's words are behind the address that the user sees. */
function webAddress(text: string): string {
  // `URL` throws on text that is not an absolute address, so such text never reaches the checks
  // below. `href` is the normalised form, which is what gets opened.
  const { protocol, username, password, href } = new URL(text)
  if (['http:', 'https:'].includes(protocol) && !username && !password) return href
  throw new FilePlatformError('ERR_ARGUMENT')
}

export function createMediaFeature({ owner, openUrl }: MediaPorts): WindowFeature {
  async function openLink(session: DesktopSession, url: string): Promise<void> {
    owner.assertSession(session)
    await openUrl(webAddress(url))
  }

  return (window) => ({
    'chat-files': {
      async handle(raw) {
        // Set once parsing has succeeded, so a log line without an operation means that the
        // request itself was malformed.
        let operation: FileRequest['operation'] | undefined
        try {
          const request = parseFileRequest(raw)
          operation = request.operation
          if (request.operation !== 'openLink') return failure('ERR_CAPABILITY_UNAVAILABLE')
          await openLink(request.session, request.url)
          return DONE
        } catch (error) {
          const code = publicCode(error, (code) => PUBLIC.includes(code), fileError(error))
          console.warn('[desktop-files] request_failed', { code, operation, windowId: window.id })
          return failure(code)
        }
      },
      reset() {},
      dispose() {},
    },
  })
}
