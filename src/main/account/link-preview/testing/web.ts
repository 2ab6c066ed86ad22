import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import { createServer as createTlsServer, type ServerOptions } from 'node:https'
import { type AddressInfo, connect, isIP } from 'node:net'
import { onTestFinished } from 'vitest'
import type { WebPorts } from '../index.ts'

/** Nobody is asked there: it only has to count as public. */
export const PUBLIC = '93.184.215.14'

/** An internet whose hosts are all this one server, and what was tried to reach in it. */
export async function openWeb(
  hosts: Readonly<Record<string, readonly string[]>>,
  onRequest: RequestListener,
  certificate?: ServerOptions,
) {
  const server = certificate ? createTlsServer(certificate, onRequest) : createServer(onRequest)
  onTestFinished(async () => {
    server.closeAllConnections()
    await server[Symbol.asyncDispose]()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const reached: string[] = []
  const web: WebPorts = {
    lookup: async (host) =>
      (hosts[host] ?? [host]).map((address) => ({ address, family: isIP(address) })),
    connect(wanted, address) {
      reached.push(`${address} ${wanted}`)
      return connect({ port, host: '127.0.0.1' })
    },
  }
  return { web, reached }
}
