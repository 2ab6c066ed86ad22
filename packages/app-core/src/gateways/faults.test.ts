/*
 * Runs a signed-in device against a test network in which one kind of request goes wrong, and
 * checks how the call ends, how many requests it took and which timer it waited for. A `Call`
 * names the path to strike and boils its ending down to a string; a `Fault` says what happens
 * there and how often. The table pairs the two, and one test body plays each row on a new device.
 * Time is held, so a wait ends when the test expires it. The last test sends several pulls at once
 * instead.
 */
import { generateGroupIdentity } from '@quorl/crypto-app-sdk'
import type { NetworkOptions, RequestAction } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { hexToB64 } from '../lib/index.ts'
import { ServiceError } from './http/index.ts'
import { createMediaGateway, mediaKey } from './media.ts'
import { createMessageGateway } from './messages.ts'
import { didToB64 } from './store/index.ts'
import { gatewaysOver } from './testing/gateways.ts'
import { testNetwork } from './testing/network.ts'
import { accountAt, signIn } from './testing/signed-in.ts'
import { watchRequests } from './testing/spies.ts'
import { holdTime, until } from './testing/time.ts'
import { createThresholdDiscovery } from './threshold/index.ts'

const MINUTE = 60_000
const GROUP = '10'.repeat(16)
const PATIENT = { timeout: 60_000 }

/** A device on a routed network, at home on the store that serves when no lookup does. */
async function deviceOn(options?: NetworkOptions) {
  const net = await testNetwork({ routed: true, ...options })
  const time = holdTime()
  const device = signIn(net, accountAt(net, 0))
  const gateways = gatewaysOver(device.store, device.swarm.invalidateSwarmCache)
  return { ...device, ...gateways, ...watchRequests(net.urls), net, time }
}

type Device = Awaited<ReturnType<typeof deviceOn>>

/**
 * An error of another kind is kept as its full text, so that a row which expected a code shows
 * what was thrown instead.
 */
const codeOf = (error: unknown) => (error instanceof ServiceError ? error.code : String(error))
/**
 * Turns success and failure alike into a string: a rejected call is a result to compare and does
 * not break the test by itself.
 */
const outcome = (call: Promise<unknown>) => call.then(() => 'done', codeOf)

/**
 * Only the version varies, so the version read back tells which write the store holds.
 */
const settings = (version: number) => ({ settingsEnc: '', notifyOn: true, version, updatedAt: 0 })

/** What a device does, the request of it that a fault strikes, and how it ends. */
interface Call {
  readonly path: string
  run(device: Device): Promise<string>
}

/**
 * Reads the settings back after the write, on a path that the fault leaves alone. The version thus
 * tells what the store applied, whatever the caller was told: `ERR_NETWORK, version none` is a
 * write that was lost, `done, version 5` one that arrived.
 */
const write: Call = {
  path: '/v1/settings/put',
  async run({ putAppSettings, getAppSettings }) {
    const ended = await outcome(putAppSettings(settings(5)))
    return `${ended}, version ${(await getAppSettings()).settings?.version ?? 'none'}`
  },
}

/**
 * Version 6 is stored before version 5 is tried, so the second write is refused and 6 is read
 * back. Both go to the same path, hence the two requests in its row.
 */
const staleWrite: Call = {
  path: write.path,
  async run(device) {
    await device.putAppSettings(settings(6))
    return write.run(device)
  },
}

/**
 * Rotation starts from version 1 and is not repeated after a cut. When the cut comes after
 * applying, the caller sees `ERR_NETWORK` although the group read back already stands at version
 * 2.
 */
const singleWrite: Call = {
  path: '/v1/privacy-groups/invite/rotate',
  async run({ createPrivacyGroup, rotatePrivacyInvite, getPrivacyGroup }) {
    const ownerGk = generateGroupIdentity()
    await createPrivacyGroup({ groupId: GROUP, ownerGk, name: 'Ants', memberCap: 5 })
    const ended = await outcome(rotatePrivacyInvite(GROUP, 1, ownerGk))
    return `${ended}, version ${(await getPrivacyGroup(GROUP))?.inviteVer}`
  },
}

const read: Call = { path: '/v1/settings/get', run: (device) => outcome(device.getAppSettings()) }

const strangers: Call = {
  path: '/v1/relations/stranger',
  run: (device) => outcome(device.listStrangers()),
}

const presign: Call = {
  path: '/v1/media/presign',
  run({ json, loadDeviceSession }) {
    const { presignMedia } = createMediaGateway({ ...json, loadDeviceSession })
    return outcome(presignMedia(mediaKey('ab'.repeat(32)), 'get'))
  },
}

/**
 * The same call as `read`, struck one step earlier, while the device looks for the store that
 * serves it.
 */
const lookup: Call = { path: '/v1/swarm-lookup', run: read.run }

const seed: Call = {
  path: '/relays',
  // The first relay tells where the list came from: with a signature it counts as listed by the
  // seed, without one as configured.
  run: async ({ getRelays }) => ((await getRelays())[0].sig ? 'listed' : 'configured'),
}

const probe: Call = {
  path: '/v1/relay-stat',
  async run({ getRelays, relaySelector }) {
    // The snapshot is taken once prewarming has ended. Of two relays asked, one that stays silent
    // is missing from it, which leaves `1 ranked`.
    await relaySelector.prewarm(await getRelays())
    return `${relaySelector.snapshot().length} ranked`
  },
}

const resolver: Call = {
  path: '/dns-query',
  async run({ net, clock }) {
    // Two resolvers on one host that differ in their path. The fault strikes the first alone, so
    // the second can still supply the nodes.
    const resolvers = ['/dns-query', '/resolve'].map((path) => net.services.nameBaseUrl + path)
    const { resolveThresholdNodes } = createThresholdDiscovery({ ...clock, resolvers })
    return `${(await resolveThresholdNodes([], '_threshold._tcp.example')).length} nodes`
  },
}

/**
 * Without an action nothing is struck, and `network` alone may make the difference. Without
 * `times` each request to the path is struck.
 */
interface Fault {
  readonly action?: RequestAction
  readonly times?: number
  readonly network?: NetworkOptions
}

const once = (action: RequestAction): Fault => ({ action, times: 1 })
const always = (action: RequestAction): Fault => ({ action })
/**
 * Shifts the servers, not the device: with 10_000 their clock reads ten seconds less than
 * `Date.now()`, which puts the device ahead. A negative value puts it behind.
 */
const deviceAhead = (ms: number): Fault => ({ network: { now: () => Date.now() - ms } })

const status = (status: number): Fault => always({ status, body: '' })
const html = (status: number): Fault => always({ status, body: '<html>' })
const cutAfterApplying = once('cut-after-applying')
/** `fetch` sends a request that was answered with 421 once more by itself, so each strikes twice. */
const wrongShard = (requests: number): Fault => ({
  action: { status: 421, code: 'ERR_WRONG_SHARD' },
  times: 2 * requests,
})
/**
 * With a single relay there is no other to ask, so the lookup waits out its full 20 s before the
 * device goes on without it.
 */
const loneRelaySilent: Fault = { action: 'silent', network: { relays: 1 } }

/** No other timer than that of `afterMs` ever runs out: a call that waited for one would hang. */
const FAULTS: [name: string, Call, Fault, ends: string, afterMs: number, requests: number][] = [
  ['a silent relay', lookup, once('silent'), 'done', 250, 2],
  ['a failing relay', lookup, once({ status: 503, body: '' }), 'done', 0, 2],
  ['a relay that answers in HTML', lookup, once({ body: '<html>' }), 'done', 0, 2],
  ['silence of the only relay', lookup, loneRelaySilent, 'done', 20_000, 1],
  ['a relay that is silent about itself', probe, once('silent'), '1 ranked', 1_500, 2],
  ['a silent seed', seed, always('silent'), 'configured', 8_000, 1],
  ['a seed that stalls', seed, always('stall'), 'configured', 8_000, 1],
  ['a seed that answers in HTML', seed, html(200), 'configured', 0, 1],
  ['a silent resolver', resolver, always('silent'), '3 nodes', 4_000, 1],

  ['a failing store', write, status(503), 'ERR_SERVER, version none', 0, 1],
  ['a busy store', write, status(429), 'ERR_RATE_LIMITED, version none', 0, 1],
  ['a refusal in HTML', write, html(400), 'ERR_BAD_REQUEST, version none', 0, 1],
  ['an answer in HTML', read, html(200), 'ERR_SERVER', 0, 1],
  ['a silent store', write, always('silent'), 'ERR_TIMEOUT, version none', 20_000, 1],
  ['a store that stalls', write, always('stall'), 'ERR_TIMEOUT, version none', 20_000, 1],
  ['a cut before applying', write, once('cut'), 'done, version 5', 200, 2],
  ['a cut after applying', write, cutAfterApplying, 'done, version 5', 200, 2],
  ['one cut after another', write, always('cut'), 'ERR_NETWORK, version none', 200, 2],
  [
    'a cut in what is sent only once',
    singleWrite,
    cutAfterApplying,
    'ERR_NETWORK, version 2',
    0,
    1,
  ],
  ['a stale version', staleWrite, {}, 'ERR_STALE_VERSION, version 6', 0, 2],

  ['the wrong store', strangers, wrongShard(1), 'done', 0, 2],
  ['the wrong store again', strangers, wrongShard(2), 'ERR_WRONG_SHARD', 0, 2],
  ['the wrong store for a write', write, wrongShard(1), 'ERR_WRONG_SHARD, version none', 0, 1],

  ['a failing name service', presign, status(500), 'ERR_SERVER', 0, 1],
  ['a busy name service', presign, status(429), 'ERR_RATE_LIMITED', 0, 1],
  ['a name service that answers in HTML', presign, html(200), 'ERR_SERVER', 0, 1],
  ['a cut at the name service', presign, once('cut'), 'ERR_NETWORK', 0, 1],
  ['a name service that stalls', presign, always('stall'), 'ERR_TIMEOUT', 12_000, 1],

  ['a clock 10 s ahead', read, deviceAhead(10_000), 'done', 0, 1],
  ['a clock 10 s behind', read, deviceAhead(-10_000), 'done', 0, 1],
  ['a clock 10 min ahead', read, deviceAhead(10 * MINUTE), 'done', 0, 2],
  ['a clock 10 min behind', read, deviceAhead(-10 * MINUTE), 'done', 0, 2],
  [
    'a clock 10 min ahead at the very first write',
    write,
    deviceAhead(10 * MINUTE),
    'ERR_REPLAY_SUSPECTED, version none',
    0,
    1,
  ],
]

it.for(FAULTS)('ends a call under %s', PATIENT, async (row) => {
  const [, { path, run }, { action, times, network }, ends, afterMs, requests] = row
  const device = await deviceOn(network)
  const { net, time, basesAskedFor, allBegun } = device
  const fault = action && net.faults.on({ path, times }, action)

  const ending = run(device)
  if (afterMs > 0) {
    // Both conditions are needed: the request has been struck and the one timer of this length is
    // running. Expired any earlier, there would be no timer to end and the call would hang.
    await until(() => fault?.hits === 1 && time.running(afterMs) === 1)
    // A stalled answer has to begin before time runs out, or the row would test silence once more.
    if (action === 'stall') await until(allBegun)
    // `race` prefers the call if it has settled already, so `waiting` shows that it is still open
    // and did not give up before its timer.
    expect(await Promise.race([ending, 'waiting'])).toBe('waiting')
    time.expire(afterMs)
  }

  expect([await ending, basesAskedFor(path).length]).toEqual([ends, requests])
  // Without `times` each request must have been struck. With it the number is fixed: one hit in
  // two requests for a relay that fails once, two hits in one request for a write to the wrong
  // store.
  if (fault) expect(fault.hits).toBe(times ?? requests)
})

it('goes on pulling messages although three answers have stalled', PATIENT, async () => {
  const { net, time, store, session, allBegun, basesAskedFor } = await deviceOn()
  const { pullMessages } = createMessageGateway(store)
  const [did, deviceId] = [didToB64(session.did), hexToB64(session.deviceId)]
  const request = { did, deviceId, sessionId: hexToB64('02'.repeat(32)), limit: 50 }
  const fault = net.faults.on({ path: '/v1/messages', times: 3 }, 'stall')

  const pulls = [1, 2, 3, 4].map(() => outcome(pullMessages(net.services.storeSwarm0Url, request)))
  await until(() => fault.hits === 3 && allBegun())
  // The fourth pull is held back while three are under way. Expiring their 20 s makes room for it,
  // and as the fault is used up by then, it succeeds.
  expect(basesAskedFor('/v1/messages')).toHaveLength(3)
  time.expire(20_000)

  expect(await Promise.all(pulls)).toEqual(['ERR_TIMEOUT', 'ERR_TIMEOUT', 'ERR_TIMEOUT', 'done'])
})
