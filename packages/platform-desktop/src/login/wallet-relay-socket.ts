/*
 * Opens WebSockets over TLS by the routes that the system names. Each socket gets a `RouteAgent`,
 * which asks for the routes when it connects, lets an entry of `TUNNELS` reach the relay through a
 * proxy, and has `openTls` run TLS with the relay inside that tunnel. A proxy route that fails
 * gives way to the next; `DIRECT` ends the search, whether it succeeds or not.
 */
import { once } from 'node:events'
import { request as requestPlain } from 'node:http'
import { request as requestOverTls } from 'node:https'
import { isIP, type Socket } from 'node:net'
import { type ConnectionOptions, connect } from 'node:tls'
import { Agent, type AgentConnectOpts } from 'agent-base'
import { SocksClient } from 'socks'
import { type ClientOptions, WebSocket } from 'ws'
import { CodeError } from '../lib/index.ts'

/** Answers the system's routes to an origin, such as "PROXY proxy.lan:3128; DIRECT". */
export type ProxyFor = (origin: string) => Promise<string>

interface Place {
  readonly host: string
  readonly port: number
}

/** Who says nothing for so long gives way to the next route. */
const SILENT_MS = 10_000

type Tunnel = (proxy: Place, target: Place) => Promise<Socket>

const byHttp =
  (request: typeof requestPlain): Tunnel =>
  async (proxy, { host, port }) => {
    // An IPv6 host needs brackets to set its colons apart from the port: `::1` and 443 become
    // `[::1]:443`.
    const path = `${isIP(host) === 6 ? `[${host}]` : host}:${port}`
    const { promise, resolve, reject } = Promise.withResolvers<Socket>()
    const call = { ...proxy, method: 'CONNECT', path, headers: { host: path } }
    // No agent may pool this socket, as it becomes the tunnel. `timeout` alone only raises an
    // event; the handler destroys the request, which then rejects through `error`.
    const asking = request({ ...call, agent: false, timeout: SILENT_MS })
    asking
      .on('timeout', () => asking.destroy(new CodeError('ERR_WALLET_RELAY_PROXY')))
      .on('connect', ({ statusCode }, socket) => {
        if (statusCode === 200) return resolve(socket)
        socket.destroy()
        reject(new CodeError('ERR_WALLET_RELAY_PROXY'))
      })
      .on('error', reject)
      .end()
    return promise
  }

/** The proxy looks the host up. */
const bySocks =
  (type: 4 | 5): Tunnel =>
  async (proxy, destination) => {
    const route = { proxy: { ...proxy, type }, destination, command: 'connect' } as const
    return (await SocksClient.createConnection({ ...route, timeout: SILENT_MS })).socket
  }

/**
 * `HTTPS` speaks TLS to the proxy itself, `PROXY` and `HTTP` do not; TLS with the relay comes on
 * top either way. Kinds match in capitals only.
 */
const TUNNELS = new Map<string, Tunnel>([
  ['PROXY', byHttp(requestPlain)],
  ['HTTP', byHttp(requestPlain)],
  ['HTTPS', byHttp(requestOverTls)],
  ['SOCKS', bySocks(4)],
  ['SOCKS4', bySocks(4)],
  ['SOCKS5', bySocks(5)],
])

function placeOf(address: string): Place {
  // Takes the brackets off again: `[::1]:3128` gives `::1` and 3128.
  const [, host = '', port] = /^\[?(.*?)\]?:(\d+)$/.exec(address) ?? []
  return { host, port: Number(port) }
}

async function openTls(options: ConnectionOptions): Promise<Socket> {
  const { host = '' } = options
  // With a `path`, Node would open a local socket and ignore the host. TLS allows no IP address as
  // a server name, so only a host name is sent.
  const socket = connect({ ...options, path: undefined, servername: isIP(host) ? '' : host })
  // Limits the handshake alone: destroying the socket makes the `once` below reject. Afterwards 0
  // turns the timer off, since an open relay may be quiet for long.
  socket.setTimeout(SILENT_MS, () => socket.destroy(new CodeError('ERR_WALLET_RELAY_PROXY')))
  await once(socket, 'secureConnect')
  socket.setTimeout(0)
  return socket
}

/** Tries the routes of the moment one after the other. */
class RouteAgent extends Agent {
  readonly #routes: () => Promise<string>

  constructor(routes: () => Promise<string>) {
    super()
    this.#routes = routes
  }

  override async connect(_: unknown, options: AgentConnectOpts): Promise<Socket> {
    const target = { host: options.host ?? '', port: Number(options.port) }
    let failure: unknown = new CodeError('ERR_WALLET_RELAY_PROXY')
    for (const route of (await this.#routes()).split(';')) {
      const [kind = '', address] = route.trim().split(/\s+/)
      // Outside the `try`: a failure goes straight to the caller, and routes after `DIRECT` are
      // not tried.
      if (kind === 'DIRECT') return openTls(options)
      const open = TUNNELS.get(kind)
      if (!open || !address) continue
      try {
        // The `await` keeps a failed handshake within the `try`; without it the rejection would
        // skip the remaining routes.
        return await openTls({ ...options, socket: await open(placeOf(address), target) })
      } catch (error) {
        failure = error
      }
    }
    throw failure
  }
}

/** The usual client of WebSockets, but for TLS alone, and on the ways that the system names. */
export const createWalletRelaySocket = (proxyFor: ProxyFor) =>
  class WalletRelaySocket extends WebSocket {
    constructor(address: string | URL, protocols?: string | string[], options?: ClientOptions) {
      const { protocol, origin } = new URL(address)
      if (protocol !== 'wss:') throw new CodeError('ERR_WALLET_RELAY_PROTOCOL')
      // The agent gets a function, so the routes are those of the moment of connecting. It stands
      // after the options and wins over an agent among them.
      super(address, protocols, { ...options, agent: new RouteAgent(() => proxyFor(origin)) })
    }

    /** Drops a message that its listener cannot bear: no relay may end the program by one. */
    override emit(event: string | symbol, ...values: unknown[]): boolean {
      try {
        return super.emit(event, ...values)
      } catch (error) {
        if (event !== 'message') throw error
        return true
      }
    }
  }
