import type { LookupAddress } from 'node:dns'
import { lookup } from 'node:dns/promises'
import type { IncomingMessage } from 'node:http'
import { connect, isIP, type Socket } from 'node:net'
import { connect as connectTls } from 'node:tls'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { isPublicAddress } from './public-addresses.ts'

/** How pages are found and reached. What counts as public is not theirs to say. */
export interface WebPorts {
  /** All addresses of a host, the best first. A number stands for itself. */
  lookup(host: string): Promise<readonly LookupAddress[]>
  connect(port: number, address: string): Socket
}

export const INTERNET: WebPorts = {
  lookup: (host) => lookup(host, { all: true }),
  connect: (port, host) => connect({ port, host }),
}

const FETCH_MAX_BYTES = 64 * 1024
const IMAGE_MAX_BYTES = 300 * 1024

/** Of a page the beginning is enough. A picture is of use only as a whole. */
const WANTED = {
  page: {
    headers: { Accept: 'text/html' },
    type: /text\/html|application\/xhtml/i,
    announced: 4 * 1024 * 1024,
    bytes: FETCH_MAX_BYTES,
  },
  image: { headers: {}, type: /^/, announced: IMAGE_MAX_BYTES, bytes: IMAGE_MAX_BYTES },
} as const

type Wanted = keyof typeof WANTED

const MAX_REDIRECTS = 5
const REDIRECTS = [301, 302, 303, 307, 308]

async function readBody(response: IncomingMessage, wanted: Wanted): Promise<Buffer | undefined> {
  const { type, announced, bytes } = WANTED[wanted]
  const { statusCode = 0, headers } = response
  if (statusCode < 200 || statusCode > 299 || !type.test(headers['content-type'] ?? '')) return
  if (!(Number(headers['content-length'] ?? 0) <= announced)) return
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of response) {
    chunks.push(chunk)
    length += chunk.length
    if (wanted === 'page' && length >= bytes) break
    if (length > bytes) throw new DesktopSessionError('ERR_PREVIEW_SIZE')
  }
  return Buffer.concat(chunks).subarray(0, bytes)
}

/**
 * Gets pages that anybody could get, and nothing from the network that this machine stands in: each
 * connection goes to the very address that was found public, and serves one request.
 */
export function createPublicWeb({ lookup, connect }: WebPorts) {
  async function openPublicPage(
    url: URL,
    signal: AbortSignal,
    headers: Readonly<Record<string, string>>,
  ): Promise<IncomingMessage> {
    const { protocol, username, password } = url
    const isSecure = protocol === 'https:'
    if (!(isSecure || protocol === 'http:') || username || password) {
      throw new DesktopSessionError('ERR_PREVIEW_URL')
    }
    const host = url.hostname.replace(/^\[|\]$/g, '')
    // Not with the program: Node brings much with them.
    const { request } = await (isSecure ? import('node:https') : import('node:http'))
    const found = (await lookup(host)).find(isPublicAddress)
    if (!found) throw new DesktopSessionError('ERR_PREVIEW_URL')
    signal.throwIfAborted()
    const { address } = found

    function createConnection(): Socket {
      const socket = connect(Number(url.port) || (isSecure ? 443 : 80), address)
      if (!isSecure) return socket
      // The certificate has to be that of the name, or of the number where there is no name.
      return connectTls({ socket, host, ...(isIP(host) === 0 && { servername: host }) })
    }
    const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>()
    request(url, { signal, headers, createConnection }, resolve)
      .on('error', reject)
      // A server that would rather speak another protocol causes no error.
      .on('close', () => reject(new DesktopSessionError('ERR_NETWORK')))
      .end()
    return promise
  }

  return {
    /** Nothing where there is no such thing, or too much of it. */
    async fetchPublicPreview(
      address: string,
      wanted: Wanted,
      signal: AbortSignal,
    ): Promise<Buffer | undefined> {
      let url = new URL(address)
      for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
        const response = await openPublicPage(url, signal, WANTED[wanted].headers)
        try {
          const { statusCode = 0, headers } = response
          if (!REDIRECTS.includes(statusCode) || headers.location === undefined) {
            return await readBody(response, wanted)
          }
          url = new URL(headers.location, url)
        } finally {
          response.destroy()
        }
      }
      throw new DesktopSessionError('ERR_PREVIEW_REDIRECT')
    },
  }
}
