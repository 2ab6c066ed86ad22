/*
 * Tests how relays are found when the directory names none, or when one relay floods it with
 * useless entries. `networkOf` builds the relay network alone, without a program, and hands out
 * the spy on `createWaku` so that its options can be read. The directory's reply is altered on its
 * way, and a local server counts how often anyone is led to it.
 */
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:net'
import { generateKeyPair, privateKeyToProtobuf } from '@libp2p/crypto/keys'
import { peerIdFromPrivateKey } from '@libp2p/peer-id'
import { createServiceClient } from '@quorl/app-core/gateways'
import { asList } from '@quorl/app-core/lib'
import { createKv } from '@quorl/app-core/storage'
import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished, vi } from 'vitest'
import { relayRecord } from '../../../../dev-network/src/relay/directory.ts'
import { testNetwork } from '../../../../packages/app-core/src/gateways/testing/network.ts'
import { DEADLINE } from '../../../../test/headless/desk.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import type { Relays } from '../../desktop/services/index.ts'
import { createRelayNetwork } from './network.ts'

function networkOf(relays: Relays) {
  const { storage, network } = createMachine().ports
  // The spy still calls the real function, so connections are made as usual while the arguments
  // are recorded.
  const createWaku = vi.fn(network.createWaku)
  const services = createServiceClient({
    ...network,
    kv: createKv(storage.preferences),
    restUrls: async () => [],
    bumpSync() {},
    loadDeviceSession: async () => null,
  })
  const created = createRelayNetwork(relays, storage, services, createWaku)
  // Registered at once, so the connections are closed even if the test fails halfway.
  onTestFinished(created.close)
  return { ...created, createWaku }
}

it('says that there is no relay where the services name none', async () => {
  const relays = networkOf({ relaySeedUrl: '', relayRestUrls: [], relayPeer: '' })

  await expect(relays.restUrls()).rejects.toThrow('ERR_DESKTOP_RELAY_UNAVAILABLE')
  await expect(relays.accountTransport().connect()).rejects.toThrow('ERR_PAIR_RELAY_UNAVAILABLE')
})

/** A host that hangs up on everybody, and counts them. */
async function victim() {
  const host = { count: 0, port: 0 }
  const server = createServer((socket) => {
    host.count++
    socket.destroy()
  })
  // Port 0 lets the system pick a free one, which is known only after listening has begun; hence
  // the wait before the port is read.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  host.port = (server.address() as AddressInfo).port
  return host
}

/** Some relay puts these in front of what the directory says. */
function fillDirectory(net: ServiceNetwork, records: readonly object[]): void {
  // The added records come first, so a reader that simply takes the beginning of the list would
  // see nothing else.
  const reply = ({ relays }: Record<string, unknown>) => ({
    relays: [...records, ...asList(relays)],
  })
  net.faults.on({ path: '/v1/relays' }, { reply })
}

const REST = { scheme: 'http', host: '127.0.0.1', port: 1 } as const

const newRelay = async () => {
  const key = await generateKeyPair('Ed25519')
  return { key: privateKeyToProtobuf(key), peerId: peerIdFromPrivateKey(key).toString() }
}

it.each([
  ['names hundreds of addresses', 1, 600],
  ['names hundreds of relays', 200, 1],
])('finds the others although a relay %s', async (_, relays, addresses) => {
  const net = await testNetwork({ routed: true })
  const host = await victim()
  const rest = { ...REST, port: host.port }
  // One key for each address, which gives 600 names in the first case and 200 in the second. Relay
  // `at` gets the slice from `at * addresses`: all 600 for the only relay, or one address for each
  // of 200.
  const names = await Promise.all(Array.from({ length: relays * addresses }, newRelay))
  const listed = names.map(({ peerId }) => `/ip4/127.0.0.1/tcp/${host.port}/p2p/${peerId}`)
  const records = await Promise.all(
    names
      .slice(0, relays)
      .map((relay, at) =>
        relayRecord(relay, listed.slice(at * addresses, (at + 1) * addresses), rest, relay.key, 1),
      ),
  )
  fillDirectory(net, records)

  const { accountTransport, restUrls } = networkOf(net.services)
  const { relayRestUrls } = net.services
  await vi.waitFor(async () => {
    host.count = 0 // a busy machine may take more than one try
    await accountTransport().connect()
    // Only the first two URLs count. A real relay has to be among them, however many entries stand
    // before it in the directory.
    const first = (await restUrls()).slice(0, 2)
    expect(first.some((url) => relayRestUrls.includes(url))).toBe(true)
  }, DEADLINE)
  // All the listed addresses lead to this host, so the count shows how many were tried in the last
  // attempt: at most 50 out of 600 or 200.
  expect(host.count).toBeLessThanOrEqual(50)
})

it('reads no address that would take it a minute', async () => {
  const net = await testNetwork({ routed: true })
  const relay = await newRelay()
  // The peer id is 150,000 digits long. Decoding base58 takes time that grows with the square of
  // the length, so such an address has to be dropped by its length, before it is parsed.
  const address = `/ip4/127.0.0.1/tcp/1/p2p/1${'2'.repeat(150_000)}`
  fillDirectory(net, [await relayRecord(relay, [address], REST, relay.key, 1)])

  const { accountTransport, createWaku } = networkOf(net.services)
  accountTransport()
  const candidates = await createWaku.mock.lastCall?.[0].peers?.()
  // Exactly two candidates are left, both shorter than 256 characters, so the long address is gone
  // and the others have stayed.
  expect(candidates?.addresses.map(({ length }) => length < 256)).toEqual([true, true])
})
