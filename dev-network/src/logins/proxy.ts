import { createServer, type RequestListener } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { type Certificate, ROUTABLE_LOOPBACK } from '../http/certificate.ts'
import { LOGIN_HOSTS, WALLET_RELAY } from './providers.ts'
import { createWalletRelay } from './wallet-relay.ts'

const TARGETS = new Set(LOGIN_HOSTS.map((host) => `${host}:443`))

/**
 * What a program is started with to reach the providers in here, like one behind a company's proxy.
 * The nodes it reaches by itself.
 */
export const loginEnvironment = (proxy: string, authorityFile: string) => ({
  https_proxy: `http://${proxy}`,
  no_proxy: `localhost,127.0.0.1,${ROUTABLE_LOOPBACK}`,
  NODE_EXTRA_CA_CERTS: authorityFile,
})

/**
 * Leads to the providers as a company's proxy would, but they are all in here. To any other host it
 * opens no connection. A wallet reaches the relay at the proxy's own address.
 */
export async function startLoginProxy(
  port: number,
  certificate: Certificate,
  pages: RequestListener,
) {
  const relay = createWalletRelay()
  const tunnels = new Set<Duplex>()
  const providers = createTlsServer(certificate, pages)
  providers.on('upgrade', (request, socket, head) => {
    if (request.headers.host === WALLET_RELAY) relay.upgrade(request, socket, head)
    else socket.destroy()
  })

  const proxy = createServer((_, response) => response.writeHead(403).end())
  proxy.on('upgrade', relay.upgrade)
  proxy.on('connect', ({ url = '' }, socket, head) => {
    socket.on('error', () => socket.destroy())
    if (!TARGETS.has(url)) {
      socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
      return
    }
    tunnels.add(socket)
    socket.on('close', () => tunnels.delete(socket))
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n')
    if (head.length > 0) socket.unshift(head)
    providers.emit('connection', socket)
  })
  await new Promise<void>((done, fail) => {
    proxy.once('error', fail).listen(port, '127.0.0.1', done)
  })

  return {
    address: `127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    async close(): Promise<void> {
      relay.close()
      for (const tunnel of tunnels) tunnel.destroy()
      proxy.closeAllConnections()
      await proxy[Symbol.asyncDispose]()
    },
  }
}
