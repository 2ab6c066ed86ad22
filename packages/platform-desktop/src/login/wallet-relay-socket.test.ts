/*
 * Checks which way a wallet socket takes to its relay, with real servers on the loopback.
 * `openRelay` starts a TLS relay that greets each connection, beside three proxies that write the
 * requested names to one list. `open` puts their addresses into a route string and connects; the
 * tests then look at the messages, the list or the error. The proxies that do connect lead to the
 * same local relay whatever name they are asked for.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import { type AddressInfo, connect, createServer as createTcpServer, type Server } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { createCertificate } from '../../../../dev-network/src/http/certificate.ts'
import { createWalletRelaySocket } from './wallet-relay-socket.ts'

async function listen(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  return (server.address() as AddressInfo).port
}

/** A relay, and proxies that lead there alone and write down what they were asked for. */
async function openRelay(messages = ['hello']) {
  const certificate = await createCertificate(Date.now())
  const server = createTlsServer(certificate)
  new WebSocketServer({ server }).on('connection', (socket) => {
    for (const message of messages) socket.send(message)
  })
  const relay = await listen(server)
  const asked: string[] = []

  const proxy = createServer().on('connect', ({ url }, socket) => {
    asked.push(`http ${url}`)
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n')
    socket.pipe(connect(relay, '127.0.0.1')).pipe(socket)
  })
  const refusing = createServer().on('connect', ({ url }, socket) => {
    asked.push(`refused ${url}`)
    socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
  })
  const socks = createTcpServer(async (socket) => {
    const read = async (): Promise<Buffer> => (await once(socket, 'data'))[0]
    let request = await read()
    const [version] = request
    // SOCKS 5 begins with a greeting, answered here by method 0, no authentication, and only then
    // sends its request. SOCKS 4 sends the request at once.
    if (version === 5) {
      socket.write(Buffer.of(5, 0))
      request = await read()
    }
    // Looks for small letters within the binary request. Finding a name, not the bytes of an
    // address, shows that the lookup was left to the proxy.
    const [, name] = /([a-z][a-z.]+)/.exec(request.toString('latin1')) ?? []
    asked.push(`socks${version} ${name}`)
    // Grants the request: code 0 in version 5, code 90 in version 4, with zeros for the bound
    // address.
    socket.write(
      version === 5 ? Buffer.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0) : Buffer.of(0, 90, 0, 0, 0, 0, 0, 0),
    )
    socket.pipe(connect(relay, '127.0.0.1')).pipe(socket)
  })
  const ports = {
    http: await listen(proxy),
    refusing: await listen(refusing),
    socks: await listen(socks),
  }

  return {
    asked,
    /** In the routes, "http" and the others stand for their addresses. */
    open(routes: string, host = 'relay.walletconnect.org'): WebSocket {
      const known = routes.replace(
        /\b(http|refusing|socks)\b/g,
        (name) => `127.0.0.1:${ports[name as keyof typeof ports]}`,
      )
      const Socket = createWalletRelaySocket(async () => known)
      // `relay:` becomes `localhost:` with the relay's own port, which a direct connection needs.
      // The usual name keeps port 443, as the proxies know the way.
      return new Socket(`wss://${host.replace('relay:', `localhost:${relay}`)}`, [], {
        ca: certificate.authority,
      })
    },
  }
}

const RELAY = 'relay.walletconnect.org'

// In the mixed row, `proxy` in small letters is no known kind, `SOCKS` lacks an address and the
// next entry is empty, so all three are passed over; the refusal then leads on to `DIRECT`.
it.each([
  ['PROXY http', RELAY, [`http ${RELAY}:443`]],
  ['PROXY refusing; HTTP http', RELAY, [`refused ${RELAY}:443`, `http ${RELAY}:443`]],
  ['SOCKS5 socks', RELAY, [`socks5 ${RELAY}`]],
  ['SOCKS socks', RELAY, [`socks4 ${RELAY}`]],
  ['proxy http; SOCKS; ; PROXY refusing; DIRECT', 'relay:', [expect.stringMatching('refused')]],
  ['DIRECT; PROXY http', 'relay:', []],
])('reaches the relay by %s', async (routes, host, expected) => {
  const { open, asked } = await openRelay()
  const socket = open(routes, host)
  const [message] = await once(socket, 'message')
  expect([String(message), asked]).toEqual(['hello', expected])
  socket.close()
  await once(socket, 'close')
})

it('goes on after a message that its listener cannot bear', async () => {
  // `null` makes the listener throw, since `in` needs an object, so only the second message can
  // fulfil the promise.
  const { open } = await openRelay(['null', '{"id":1}'])
  const socket = open('PROXY http')
  const heard = new Promise((resolve) => {
    socket.onmessage = ({ data }) => resolve('id' in JSON.parse(`${data}`))
  })
  expect(await heard).toBe(true)
  socket.close()
})

it('says why it cannot', async () => {
  const { open } = await openRelay()
  const failure = async (routes: string) => String((await once(open(routes), 'error'))[0])
  // Without an address there is no route to try, and the initial error remains. Of two failing
  // routes, the next line expects the last failure.
  expect(await failure('SOCKS')).toContain('ERR_WALLET_RELAY_PROXY')
  expect(await failure('PROXY refusing; PROXY 127.0.0.1:1')).toContain('ECONNREFUSED')
  const Socket = createWalletRelaySocket(async () => 'DIRECT')
  // The protocol is checked in the constructor, so this throws at once instead of raising an
  // event.
  expect(() => new Socket('ws://localhost')).toThrow('ERR_WALLET_RELAY_PROTOCOL')
})
