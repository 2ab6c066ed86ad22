import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'

export interface ReceivedRequest {
  method?: string
  url?: string
  headers: IncomingMessage['headers']
  body: string
}

export type Step = (response: ServerResponse) => unknown

/** An answer with this status and, unless it is a text, a JSON body. */
export const answer =
  (status: number, body: unknown = '', headers: Record<string, string> = {}): Step =>
  (response) =>
    response.writeHead(status, headers).end(typeof body === 'string' ? body : JSON.stringify(body))

export const cutConnection: Step = (response) => response.destroy()

export const stallInBody: Step = (response) => response.writeHead(200).write('{"half":')

/** Never answers. */
export const silence: Step = () => {}

/** A server on this machine that takes one step for each request, the last one from then on. */
export async function scriptedServer(...steps: Step[]) {
  const requests: ReceivedRequest[] = []
  const server = createServer(async (request, response) => {
    const { method, url, headers } = request
    const step = steps[Math.min(requests.length, steps.length - 1)]
    requests.push({ method, url, headers, body: await text(request) })
    step(response)
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  return { base: `http://127.0.0.1:${port}`, requests }
}
