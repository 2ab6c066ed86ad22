import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { didHex } from '../lib/index.ts'
import { createRelayDiscovery, createRelaySelection, verifyRelayRecord } from './relays/index.ts'
import { withRouteSelfHeal } from './routing/index.ts'
import { createSettingsGateway } from './settings.ts'
import { didToB64 } from './store/index.ts'
import { testNetwork } from './testing/network.ts'
import { signIn } from './testing/signed-in.ts'

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))
afterEach(() => void vi.restoreAllMocks())

const settings = (version: number) => ({ settingsEnc: '', notifyOn: true, version, updatedAt: 0 })

const outcome = (call: Promise<unknown>) =>
  call.then(
    () => 'done',
    ({ code }) => code,
  )

type Fault = 'cut' | 'cut-after-applying' | { status?: number; body: string }

it.each<[string, Fault, number, string]>([
  ['a connection that is cut', 'cut', 1, 'done'],
  ['a connection that is cut once the store has done its work', 'cut-after-applying', 1, 'done'],
  ['a connection that is cut again and again', 'cut', 2, 'ERR_NETWORK'],
  ['an error of the store', { status: 503, body: '' }, 1, 'ERR_SERVER'],
  ['a store that is too busy', { status: 429, body: '' }, 1, 'ERR_RATE_LIMITED'],
  ['a refusal in HTML', { status: 400, body: '<html>' }, 1, 'ERR_BAD_REQUEST'],
  ['an answer in HTML', { body: '<html>' }, 1, 'done'],
])('ends a write under %s', async (_, action, times, ended) => {
  const net = await testNetwork()
  const { putAppSettings } = createSettingsGateway(signIn(net).store)
  const fault = net.faults.on({ path: '/v1/settings/put', times }, action)
  expect(await outcome(putAppSettings(settings(5)))).toBe(ended)
  expect(fault.hits).toBe(times)
})

it('tells a stale version from other refusals', async () => {
  const { putAppSettings } = createSettingsGateway(signIn(await testNetwork()).store)
  await putAppSettings(settings(2))
  expect(await outcome(putAppSettings(settings(1)))).toBe('ERR_STALE_VERSION')
})

it.each([
  ['10 s ahead', 10_000],
  ['10 s behind', -10_000],
  ['10 min ahead', 600_000],
  ['10 min behind', -600_000],
])('corrects a clock that is %s and has its requests accepted', async (_, offset) => {
  const net = await testNetwork({ now: () => Date.now() - offset })
  const { store, clock } = signIn(net)
  expect(await outcome(createSettingsGateway(store).getAppSettings())).toBe('done')
  expect(Math.abs((clock.clockSkewMs() ?? 0) - offset)).toBeLessThan(1_500)
})

it('finds the next relay when one is silent', async () => {
  const net = await testNetwork({ routed: true })
  const { store, account } = signIn(net)
  const fault = net.faults.on({ path: '/v1/swarm-lookup', times: 1 }, 'silent')
  const started = performance.now()
  expect(await store.resolveStoreForDid(account.did)).toMatch(/^https:\/\/2130706433:/)
  expect(performance.now() - started).toBeLessThan(1_500)
  expect(fault.hits).toBe(1)
})

it('asks anew for the store of an account when it was sent to another', async () => {
  const net = await testNetwork({ routed: true })
  // The first byte of an address decides: odd ones live on the second store.
  const accounts = Array.from({ length: 64 }, () => net.phone.createAccount())
  const account = accounts.find(({ did }) => Number.parseInt(did.slice(7, 9), 16) % 2 === 1)
  const { store, swarm, stored } = signIn(net, account)
  const did = account?.did ?? ''
  const { port } = new URL(net.services.storeSwarm0Url)
  const resp = { endpoints: [{ host: '2130706433', http_port: Number(port) }] }
  stored.set(`swarm.route.v1.receiver|0x${didHex(did)}|1`, { resp, at: Date.now(), ttlMs: 60_000 })

  const asked: string[] = []
  const { devices } = await withRouteSelfHeal(
    () => swarm.invalidateSwarmCache('receiver', didHex(did)),
    () => store.resolveStoreForDid(did),
    (base) => {
      asked.push(base)
      return store.postProto(base, '/v1/devices', { did: didToB64(did) })
    },
  )
  expect(devices).toHaveLength(1)
  expect(asked).toEqual([net.services.storeSwarm0Url, expect.not.stringContaining(`:${port}`)])
})

it('finds and ranks relays although the clock is ahead, and corrects it on the way', async () => {
  const net = await testNetwork({ routed: true, now: () => Date.now() - 20_000 })
  const { clock, json } = signIn(net)
  const cache = new Map<string, string>()
  const { getRelays } = createRelayDiscovery({
    config: {
      RELAY_SEED_URL: net.services.relaySeedUrl,
      RELAY_REST_URLS: [],
      RELAY_WAKU_TCP_MULTIADDRS: [],
      WAKU_CLUSTER_ID: 57180,
      WAKU_SHARD: 0,
      WAKU_SHARDS: [0],
    },
    cache: {
      getItem: async (key) => cache.get(key) ?? null,
      setItem: async (key, text) => void cache.set(key, text),
    },
    now: clock.serverTimeNow,
    verifyRecord: verifyRelayRecord,
  })
  const { relaySelector } = createRelaySelection({ getRelays, ...json, ...clock })
  const relays = await getRelays()
  await relaySelector.prewarm(relays)
  expect(relays.map(({ peerId }) => peerId)).toEqual(net.relays.map(({ peerId }) => peerId))
  expect(relays.map(({ peerId }) => peerId)).toContain(relaySelector.preferredPeerId(relays))
  expect(Math.abs((clock.clockSkewMs() ?? 0) - 20_000)).toBeLessThan(1_500)
})
