import { generateKeyPair } from '@libp2p/crypto/keys'
import { createFaults } from './faults.ts'
import { createExchange } from './relay/exchange.ts'
import { startWakuRelay, type WakuRelay } from './relay/waku-relay.ts'
import { createState } from './state.ts'
import { createIntake } from './store/intake.ts'

export interface NetworkOptions {
  /** The network's clock: what its answers are dated by and signatures are measured against. */
  readonly now?: () => number
  /** Without them every listener takes a free port. */
  readonly ports?: { readonly waku?: number }
}

export type ServiceNetwork = Awaited<ReturnType<typeof startServiceNetwork>>

/** The whole service network on this machine, for development and tests. */
export async function startServiceNetwork({ now = Date.now, ports = {} }: NetworkOptions = {}) {
  const state = createState()
  const faults = createFaults()
  const relays: WakuRelay[] = []
  const exchange = createExchange({
    intake: createIntake({ state, now }),
    faults,
    deliver: (message) => {
      for (const relay of relays) relay.deliver(message)
    },
  })
  const relay = await startWakuRelay({
    port: ports.waku ?? 0,
    privateKey: await generateKeyPair('Ed25519'),
    push: exchange.push,
  })
  relays.push(relay)

  return {
    services: { relayPeer: relay.address },
    state,
    faults,
    relays,
    close: async (): Promise<void> => {
      await Promise.all(relays.map((one) => one.close()))
    },
  }
}
