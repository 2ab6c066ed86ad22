import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { generateKeyPair } from '@libp2p/crypto/keys'
import { createFaults } from './faults.ts'
import { createServices } from './http/services.ts'
import { createPhone } from './phone/phone.ts'
import { createExchange } from './relay/exchange.ts'
import { startWakuRelay } from './relay/waku-relay.ts'
import { accountRows } from './rows/accounts.ts'
import { messageRows } from './rows/messages.ts'
import { relayRows } from './rows/relays.ts'
import { settingsRows } from './rows/settings.ts'
import { socialRows } from './rows/social.ts'
import { createState } from './state.ts'
import { createIntake } from './store/intake.ts'
import type { Endpoint, Role, Topology } from './topology.ts'

export interface NetworkOptions {
  /** The network's clock: what its answers are dated by and signatures are measured against. */
  readonly now?: () => number
  /** Without them every listener takes a free port. */
  readonly ports?: { readonly relay?: number; readonly store?: number; readonly waku?: number }
}

export type ServiceNetwork = Awaited<ReturnType<typeof startServiceNetwork>>

const urlOf = ({ scheme, host, port }: Endpoint): string => `${scheme}://${host}:${port}`

/** The whole service network on this machine, for development and tests. */
export async function startServiceNetwork({ now = Date.now, ports = {} }: NetworkOptions = {}) {
  const state = createState()
  const faults = createFaults()
  const topology: Topology = { relays: [], stores: [] }
  const exchange = createExchange({
    intake: createIntake({ state, now }),
    faults,
    deliver: (message) => {
      for (const { waku } of topology.relays) waku.deliver(message)
    },
  })
  const phone = createPhone({ state, now, publish: exchange.publish })
  const services = createServices({
    rows: [...relayRows(topology), ...messageRows, ...accountRows, ...settingsRows, ...socialRows],
    state,
    faults,
    now,
    topology,
    onFulfilled: phone.sawRequest,
  })
  const closing: (() => Promise<unknown>)[] = []

  async function listen(role: Role, port = 0): Promise<Endpoint> {
    const server = createServer((request, response) => void services(role, request, response))
    await new Promise<void>((done, fail) => {
      server.once('error', fail).listen(port, '127.0.0.1', done)
    })
    closing.push(async () => {
      server.closeAllConnections()
      await server[Symbol.asyncDispose]()
    })
    const { port: taken } = server.address() as AddressInfo
    return { scheme: 'http', host: '127.0.0.1', port: taken }
  }

  const rest = await listen({ kind: 'relay', index: 0 }, ports.relay)
  const store = await listen({ kind: 'store', index: 0 }, ports.store)
  const waku = await startWakuRelay({
    port: ports.waku ?? 0,
    privateKey: await generateKeyPair('Ed25519'),
    push: exchange.push,
  })
  closing.push(waku.close)
  topology.relays.push({ waku, rest, record: {} })
  topology.stores.push(store)

  return {
    /** What the program reads from its services file. */
    services: {
      relaySeedUrl: '',
      relayRestUrls: [urlOf(rest)],
      relayPeer: waku.address,
      nameBaseUrl: urlOf(rest),
      storeSwarm0Url: urlOf(store),
      storeSwarm1Url: '',
      thresholdSrvName: null,
      thresholdMeta: { k: 2, n: 3 },
      thresholdNodes: [1, 2, 3].map((shareIndex) => ({
        baseUrl: `${urlOf(rest)}/t/${shareIndex}`,
        shareIndex,
      })),
      networkEnv: 'testnet',
      appleAvailable: false,
    },
    phone,
    state,
    faults,
    relays: topology.relays.map(({ waku }) => waku),
    close: async (): Promise<void> => {
      await Promise.all(closing.map((close) => close()))
    },
  }
}
