import type { PageRequest, SchemeHandler, SchemeResponse } from '../api.ts'
import type { EngineSession, Payload } from '../engine/index.ts'
import { mediaUrl, schemeUrl } from '../media-url.ts'

/** A player asks for the next piece by itself, and a larger one would hold up everything else. */
const PIECE = 2 * 1024 * 1024

export interface RequestRules {
  filter(request: PageRequest): boolean
  readonly schemes: ReadonlyMap<string, SchemeHandler>
}

export interface RequestOptions {
  readonly rules: RequestRules
  readonly pageId: number
  /** Whether a frame may load a document now. */
  mayNavigate(frameId: string): boolean
}

type Paused = Payload<'Fetch.requestPaused'>

/** "bytes=0-" becomes the first piece; a range of a known length within a piece stays. */
function cutRange(range: string): string {
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range) ?? []
  if (from === undefined) return range
  const last = Number(from) + PIECE - 1
  return `bytes=${from}-${to === '' ? last : Math.min(Number(to), last)}`
}

function typeOf(resourceType: string): PageRequest['type'] {
  if (resourceType === 'Image') return 'image'
  return resourceType === 'Media' ? 'media' : 'other'
}

/** Every request of the page passes here: refused, read from a scheme's handler, or left to go on. */
export function ruleRequests(session: EngineSession, options: RequestOptions): void {
  const { rules, pageId, mayNavigate } = options

  const fail = (
    requestId: string,
    errorReason: 'Aborted' | 'BlockedByClient' = 'BlockedByClient',
  ) => session.send('Fetch.failRequest', { requestId, errorReason })

  function fulfil(requestId: string, { status, headers = {}, body }: SchemeResponse) {
    return session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: body && Buffer.from(body.buffer, body.byteOffset, body.length).toString('base64'),
    })
  }

  async function answer(paused: Paused): Promise<unknown> {
    const { requestId, request, resourceType, frameId } = paused
    // Aborted, the frame keeps the document that it has.
    if (resourceType === 'Document' && !mayNavigate(frameId)) return fail(requestId, 'Aborted')
    const url = schemeUrl(request.url)
    const type = typeOf(resourceType)
    if (!rules.filter({ url, type, pageId })) return fail(requestId)
    const handler = rules.schemes.get(new URL(url).protocol.slice(0, -1))
    if (!handler) {
      if (url !== request.url) return fail(requestId)
      return session.send('Fetch.continueRequest', { requestId })
    }
    if (type === 'media' && url === request.url) {
      return fulfil(requestId, { status: 307, headers: { Location: mediaUrl(url) } })
    }
    const { Range, range = Range } = request.headers as Record<string, string | undefined>
    const piece = range && type === 'media' ? cutRange(range) : range
    return fulfil(requestId, await handler({ url, method: request.method, range: piece }))
  }

  session.on('Fetch.requestPaused', (paused) => {
    // The page may be gone by now, and the request with it.
    answer(paused).catch(() => fail(paused.requestId).catch(() => {}))
  })
}
