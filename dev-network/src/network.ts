import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { generateKeyPair, privateKeyFromProtobuf, privateKeyToProtobuf } from '@libp2p/crypto/keys'
import { type Distance, openFarPort } from './far-port.ts'
import { createFaults } from './faults.ts'
import { openCertificate } from './http/certificate.ts'
import { type Listener, listen } from './http/listener.ts'
import { createObjectStore } from './http/objects.ts'
import { createServices } from './http/services.ts'
import { createPages } from './logins/pages.ts'
import { startLoginProxy } from './logins/proxy.ts'
import { createWalletOwner } from './logins/wallet.ts'
import { createPhone } from './phone/phone.ts'
import { relayRecord } from './relay/directory.ts'
import { createExchange } from './relay/exchange.ts'
import { startWakuRelay } from './relay/waku-relay.ts'
import { allRows } from './rows/index.ts'
import { openSnapshot } from './snapshot.ts'
import { createState, type State } from './state.ts'
import { createIntake } from './store/intake.ts'
import { type Role, type Topology, urlOf } from './topology.ts'

export interface NetworkOptions {
  /** Where everything lies that outlives a restart, the services file too; else nothing does. */
  readonly dir?: string
  /** Of the first node of each kind; the next takes the next but one. Without them, free ones. */
  readonly ports?: {
    readonly relay: number
    readonly store: number
    readonly waku: number
    readonly logins: number
  }
  /** Clients find the nodes by directory and lookup, over TLS, as in a network of many machines. */
  readonly routed?: boolean
  readonly relays?: number
  readonly stores?: number
  /** Puts every relay and store so far away. */
  readonly distance?: Distance
  /** The network's clock: what its answers are dated by and signatures are measured against. */
  readonly now?: () => number
}

export type ServiceNetwork = Awaited<ReturnType<typeof startServiceNetwork>>

async function relayKey(state: State, index: number): Promise<Uint8Array> {
  const key = state.relayKeys[index] ?? privateKeyToProtobuf(await generateKeyPair('Ed25519'))
  state.relayKeys[index] = key
  return key
}

/** What the program reads from its services file. */
function servicesFor({ relays, stores }: Topology, routed: boolean) {
  const [relay, store] = [relays[0], stores[0]]
  if (!relay || !store) throw new RangeError('a network needs a relay and a store')
  const base = urlOf(relay.rest)
  return {
    relaySeedUrl: routed ? `${base}/relays` : '',
    relayRestUrls: relays.map(({ rest }) => urlOf(rest)),
    relayPeer: relay.address,
    nameBaseUrl: base,
    storeSwarm0Url: urlOf(store),
    storeSwarm1Url: '',
    thresholdSrvName: null,
    thresholdMeta: { k: 2, n: 3 },
    thresholdNodes: [1, 2, 3].map((shareIndex) => ({
      baseUrl: `${base}/t/${shareIndex}`,
      shareIndex,
    })),
    networkEnv: 'testnet',
    appleAvailable: true,
  }
}

/** The whole service network on this machine, for development and tests. */
export async function startServiceNetwork(options: NetworkOptions = {}) {
  const { dir, ports, routed = false, distance, now = Date.now } = options
  const { relays = routed ? 2 : 1, stores = routed ? 2 : 1 } = options
  const snapshot = dir === undefined ? undefined : openSnapshot(join(dir, 'state.json'))
  const state = snapshot?.state ?? createState()
  const faults = createFaults()
  const topology: Topology = { relays: [], stores: [] }
  const exchange = createExchange({
    intake: createIntake({ state, now }),
    faults,
    deliver: (message) => {
      for (const { waku } of topology.relays) waku.deliver(message)
    },
  })
  const media = dir === undefined ? mkdtempSync(join(tmpdir(), 'quorl-media-')) : join(dir, 'media')
  const objects = createObjectStore(media, now)
  const { storePicture } = objects
  const phone = createPhone({ state, now, storePicture, publish: exchange.publish })
  const certificate = await openCertificate(dir, now())
  const pages = createPages({ state, idToken: phone.idToken })
  const logins = await startLoginProxy(ports?.logins ?? 0, certificate, pages)
  const wallet = createWalletOwner(state, `ws://${logins.address}`)
  const services = createServices({
    rows: allRows(topology, objects, phone, wallet),
    objects,
    state,
    faults,
    now,
    topology,
    onFulfilled: phone.sawRequest,
  })
  const listeners: Pick<Listener, 'close'>[] = []

  const portOf = (kind: 'relay' | 'store' | 'waku', index: number) =>
    ports ? ports[kind] + 2 * index : 0

  /** By which clients reach what listens at this one. */
  async function outerPort(port: number): Promise<number> {
    if (!distance) return port
    const far = await openFarPort(port, distance)
    listeners.push(far)
    return far.port
  }

  async function open(role: Role) {
    const answer = services(role)
    const listener = await listen(
      portOf(role.kind, role.index),
      answer,
      routed ? certificate : undefined,
    )
    listeners.push(listener)
    return { ...listener.endpoint, port: await outerPort(listener.endpoint.port) }
  }

  let closing: Promise<void> | undefined

  async function stop(): Promise<void> {
    phone.close()
    await wallet.close()
    const stopping = topology.relays.map(({ waku }) => waku.stop())
    const listening = [logins, ...listeners]
    await Promise.all([...stopping, ...listening.map((listener) => listener.close())])
    snapshot?.close()
    if (dir === undefined) rmSync(media, { recursive: true, force: true })
  }

  /** Happens once: a test may take the network away before it ends. */
  function close(): Promise<void> {
    closing ??= stop()
    return closing
  }

  try {
    for (let index = 0; index < relays; index++) {
      const rest = await open({ kind: 'relay', index })
      const key = await relayKey(state, index)
      const privateKey = privateKeyFromProtobuf(key)
      const waku = await startWakuRelay({
        port: portOf('waku', index),
        privateKey,
        push: exchange.push,
        isLost: exchange.isLost,
      })
      const address = waku.address.replace(`${waku.port}`, `${await outerPort(waku.port)}`)
      const record = await relayRecord(waku, [address], rest, key, now())
      topology.relays.push({ waku, address, rest, record })
    }
    for (let index = 0; index < stores; index++) {
      topology.stores.push(await open({ kind: 'store', index }))
    }
    const file = servicesFor(topology, routed)
    if (dir !== undefined) {
      writeFileSync(join(dir, 'services.json'), JSON.stringify(file, null, 2))
      writeFileSync(join(dir, 'authority.pem'), certificate.authority)
      writeFileSync(join(dir, 'login-proxy'), logins.address)
    }
    const endpoints = [...topology.relays.map(({ rest }) => rest), ...topology.stores]
    return {
      services: file,
      /** Where it takes requests. */
      urls: endpoints.map(urlOf),
      /** What clients have to trust for logins, and in routed mode for all the rest, as PEM. */
      authority: certificate.authority,
      /** The proxy that leads to Google, Apple and the wallets' relay, as host and port. */
      loginProxy: logins.address,
      wallet,
      state,
      faults,
      phone,
      relays: topology.relays.map(({ waku }) => waku),
      close,
    }
  } catch (error) {
    await close()
    throw error
  }
}
