import { createWriteStream } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { RequestWatch } from '@quorl/app-core/domains/message/media'
import { ServiceError } from '@quorl/app-core/gateways'
import { CodeError } from '@quorl/platform-desktop/lib'

/** Node brings much with them, for which the program's start does not wait. */
const CLIENTS = new Map([
  ['http:', async () => (await import('node:http')).request],
  ['https:', async () => (await import('node:https')).request],
])

/** An upload may take any time. Only a dead line ends it. */
const KEEP_ALIVE_MS = 10_000
/**
 * No probes are sent while sent data waits for its acknowledgement. Node's own limit would wait twice as
 * long: it takes a part that is half written for a sign of life, once.
 */
const STALL_MS = 5 * 60_000

/** Each part tells that the upload moves: also a slow line carries one in a few seconds. */
export const UPLOAD_PART = 64 * 1024

const isSuccess = (status: number): boolean => status >= 200 && status < 300

/** The reason may stand in the cause of a cause, and its text may name the address. */
function networkError(cause: unknown): ServiceError {
  let code: unknown
  for (let error = cause; code === undefined && error; error = Object(error).cause) {
    code = Object(error).code
  }
  return new ServiceError('ERR_NETWORK', `the connection has failed: ${code ?? 'no code'}`)
}

/** The store confirms without a word. A hotel's network says "success" and sends its own page. */
async function isPage(response: IncomingMessage): Promise<boolean> {
  for await (const text of response.setEncoding('utf8')) {
    if (text.trimStart().startsWith('<')) return true
  }
  return false
}

/** Follows no redirect: its status is the answer. */
export async function put(
  url: string,
  body: Readable,
  size: number,
  { onBytes, signal }: RequestWatch,
): Promise<number> {
  let bytes = 0
  let fileError: unknown
  body.on('error', (error) => {
    fileError = error
  })
  try {
    const load = CLIENTS.get(new URL(url).protocol)
    if (!load) throw new CodeError('ERR_MEDIA_URL')
    const request = await load()
    const { promise: answered, resolve, reject } = Promise.withResolvers<IncomingMessage>()
    const headers = {
      'Content-Type': 'application/octet-stream',
      'Content-Length': size,
      Connection: 'close', // a connection that was kept may be gone by the next upload
    }
    const sending = request(url, { method: 'PUT', signal, headers }, resolve)
    sending.on('error', reject)
    const stall = setTimeout(() => sending.destroy(new Error('stalled')), STALL_MS)
    sending.on('socket', (socket) => socket.setKeepAlive(true, KEEP_ALIVE_MS))
    body.on('data', (chunk: Uint8Array) => {
      bytes += chunk.length
      stall.refresh()
      onBytes(bytes)
    })
    pipeline(body, sending).catch(reject)
    try {
      const response = await answered
      const { statusCode = 0 } = response
      if (isSuccess(statusCode) && (await isPage(response))) throw new Error('a page')
      return statusCode
    } catch (error) {
      throw signal.aborted || fileError ? (fileError ?? error) : networkError(error)
    } finally {
      clearTimeout(stall)
      sending.destroy()
    }
  } finally {
    body.destroy()
  }
}

async function* received(
  body: AsyncIterable<Uint8Array>,
  maxBytes: number,
  { onBytes, signal }: RequestWatch,
): AsyncGenerator<Uint8Array> {
  let bytes = 0
  try {
    for await (const chunk of body) {
      bytes += chunk.length
      if (bytes > maxBytes) break
      onBytes(bytes)
      yield chunk
    }
  } catch (error) {
    throw signal.aborted ? error : networkError(error)
  }
  if (bytes > maxBytes) throw new CodeError('ERR_MEDIA_SIZE')
}

/** Writes a new file. What a failed download has written of it is the caller's to remove. */
export async function download(
  fetch: typeof globalThis.fetch,
  url: string,
  path: string,
  maxBytes: number,
  watch: RequestWatch,
): Promise<number> {
  const { signal } = watch
  if (!CLIENTS.has(new URL(url).protocol)) throw new CodeError('ERR_MEDIA_URL')
  const response = await fetch(url, {
    signal,
    redirect: 'error',
    credentials: 'omit',
    cache: 'no-store',
  }).catch((error) => {
    throw signal.aborted ? error : networkError(error)
  })
  const { body, status } = response
  if (!isSuccess(status) || !body) {
    await body?.cancel()
    return status
  }
  const file = createWriteStream(path, { flags: 'wx', mode: 0o600 })
  await pipeline(received(body, maxBytes, watch), file, { signal })
  return status
}
