/*
 * Checks when the removal watch asks about the device or the account, and what it does with the
 * answers, then checks the bindings that supply those answers. `watching` installs a watch over
 * stubbed bindings that write each step to `seen`, so a test can compare both the steps and their
 * order. A test replaces single bindings through `overrides`, and a replaced one leaves no entry
 * unless it writes one itself. The last group runs the real bindings over stubbed ports and a
 * grant that is really signed.
 */
import { generateAccountIk, signGrant } from '@quorl/crypto-app-sdk'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { bytesToHex } from '../../../lib/index.ts'
import {
  type CheckReason,
  createDeviceRemovalBindings,
  createDeviceRemovalWatch,
  type DeviceBinding,
  type DeviceRegistrationState,
  type DeviceRemovalBindings,
  type DeviceRemovalPorts,
  type DeviceSession,
} from './index.ts'

const alice: DeviceBinding = { did: 'did:vq:aa', deviceId: 'd1', gen: 1 }

/** A watch over one device, with everything that it asked and did. */
function watching(overrides: Partial<DeviceRemovalBindings> = {}) {
  const seen: string[] = []
  // Replaced once the watch subscribes to calls; until then a call change does nothing.
  let onCallChange = () => {}
  const bindings: DeviceRemovalBindings = {
    currentBinding: async () => alice,
    accountRevoked: async () => false,
    async queryState({ did }) {
      seen.push(`state of ${did}`)
      return 'registered'
    },
    retryPublish: () => void seen.push('published'),
    inCall: () => false,
    subscribeCall(listener) {
      onCallChange = listener
      // Records the unsubscribing, which shows that the watch stopped listening before it signed
      // out.
      return () => void seen.push('call over')
    },
    async signOutRemoved() {
      seen.push('signed out')
      return 'welcome'
    },
    async signOutRevoked() {
      seen.push('wiped')
      return 'welcome'
    },
    onRemoved: (outcome) => void seen.push(`told ${outcome}`),
    onAccountRevoked: () => void seen.push('told'),
    ...overrides,
  }
  const watch = createDeviceRemovalWatch({
    serverTimeNow: () => Date.now(),
    // Nothing reports errors through this port here; the test of refusals calls `noteServiceError`
    // itself.
    setServiceErrorObserver() {},
  })
  onTestFinished(watch.installDeviceRemovalWatch(bindings))
  // Wrapped, because the listener is set later: returning `onCallChange` itself would hand out the
  // empty function from above.
  return { watch, seen, callChanges: () => onCallChange() }
}

it.each<[DeviceRegistrationState, string[]]>([
  ['registered', []],
  ['unknown', []],
  ['pending', ['published']],
  ['revoked', ['signed out', 'told welcome']],
  ['evicted', ['signed out', 'told welcome']],
])('answers the state %s', async (state, expected) => {
  const { watch, seen } = watching({ queryState: async () => state })
  await watch.requestDeviceCheck('foreground')
  expect(seen).toEqual(expected)
})

it('tells nobody when another account is signed in by the time it signs out', async () => {
  const { watch, seen } = watching({
    // The answer asks for a sign-out, but `stale` says that it no longer applied, so `onRemoved`
    // must not be called.
    queryState: async () => 'revoked',
    signOutRemoved: async () => 'stale',
  })
  await watch.requestDeviceCheck('foreground')
  expect(seen).toEqual([])
})

it('asks for the account only when there is a reason beyond the clock', async () => {
  const { watch, seen } = watching({ accountRevoked: async () => true })
  await watch.requestDeviceCheck('tick')
  expect(seen).toEqual(['state of did:vq:aa'])
  await watch.requestDeviceCheck('relay-start')
  // The slice drops the entry of the first check. A revoked account settles the second one, so the
  // device's state is not asked for again.
  expect(seen.slice(1)).toEqual(['wiped', 'told'])
})

it('waits for the end of a call before it signs out', async () => {
  let isCalling = true
  const { watch, seen, callChanges } = watching({
    inCall: () => isCalling,
    queryState: async () => 'revoked',
  })
  await watch.requestDeviceCheck('foreground')
  // A change during the call, such as a new phase, must not be taken for its end.
  callChanges()
  expect(seen).toEqual([])
  isCalling = false
  callChanges()
  // The listener starts the sign-out without a promise to await, so the test polls for the result.
  await vi.waitFor(() => expect(seen).toEqual(['call over', 'signed out', 'told welcome']))
})

it('runs one check at a time, and the last reason that asks more than the clock right after', async () => {
  const asked: string[] = []
  const answer = Promise.withResolvers<void>()
  const { watch } = watching({
    async accountRevoked() {
      asked.push('account')
      return false
    },
    async queryState() {
      asked.push('device')
      await answer.promise
      return 'registered'
    },
  })
  const reasons: CheckReason[] = ['tick', 'tick', 'send-failed', 'relay-start']
  // All four are requested before the first answer. The first `tick` asks for the device only; the
  // other three leave a single follow-up, which asks for the account and then the device.
  const checks = reasons.map(watch.requestDeviceCheck)
  answer.resolve()
  await Promise.all(checks)
  await vi.waitFor(() => expect(asked).toEqual(['device', 'account', 'device']))
})

it('turns to whoever is signed in by the time the store has answered, four times at most', async () => {
  let gen = 0
  const { watch, seen } = watching({
    // Each read is a new sign-in: `did` takes the number before `gen++` raises it, so both start
    // at 0. The binding found after an answer is the next to be asked about, which gives 0, 1, 2
    // and 3.
    currentBinding: async () => ({ ...alice, did: `did:vq:${gen}`, gen: gen++ }),
  })
  await watch.requestDeviceCheck('tick')
  expect(seen).toEqual([0, 1, 2, 3].map((did) => `state of did:vq:${did}`))
})

it('checks after refusals of the store, at most every ten seconds', async () => {
  // Only the date is faked, so promises and real timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  let checks = 0
  const { watch } = watching({
    async accountRevoked() {
      checks++
      return false
    },
  })
  // The delays add up to 0, 0, 3 and 11 seconds. The first three fall within one span of ten
  // seconds and allow one check between them; the last lies beyond it and brings the second.
  const refusals: [number, string][] = [
    [0, 'ERR_SERVER'],
    [0, 'ERR_GRANT_INVALID'],
    [3000, 'ERR_GRANT_INVALID'],
    [8000, 'ERR_DID_REVOKED'],
  ]
  for (const [after, code] of refusals) {
    vi.setSystemTime(Date.now() + after)
    watch.noteServiceError(code)
    // A `tick` does not ask for the account, so waiting this way adds nothing to `checks`.
    await watch.requestDeviceCheck('tick') // joins the one that runs, if any
  }
  expect(checks).toBe(2)
})

describe('the bindings to the signed-in account', () => {
  const ik = generateAccountIk()
  const did = `did:vq:${'a'.repeat(32)}`
  const session = {
    did,
    deviceId: 'd1',
    grant: signGrant(ik, 'b'.repeat(64), did),
  } as unknown as DeviceSession
  // The id differs from the session's in case only, so the cases below also depend on that being
  // ignored.
  const binding = { did, deviceId: 'D1', gen: 1 }

  // Ports that a test does not supply are missing altogether, so a binding that called one would
  // throw.
  const bind = (ports: Partial<DeviceRemovalPorts<string>>) =>
    createDeviceRemovalBindings({
      loadDeviceSession: async () => session,
      currentCallState: () => ({ phase: 'idle' }),
      conferenceState: () => ({ seededFromInvite: false, conn: 'idle' }),
      ...ports,
    } as DeviceRemovalPorts<string>)

  const key = bytesToHex(ik.publicKey)
  // A well-formed key that did not sign the grant, so only checking the signature can tell it from
  // `key`.
  const otherKey = bytesToHex(generateAccountIk().publicKey)

  it.each([
    ['the store says so with the key that granted this device', key, false, true],
    ['the account is valid', key, true, false],
    ['the store does not know the account', '', false, false],
    ['the store answers with the key of another', otherKey, false, false],
  ])('take the account for revoked only if: %s', async (_, accountIkPub, valid, expected) => {
    const { accountRevoked } = bind({ storeGetAccountIK: async () => ({ accountIkPub, valid }) })
    expect(await accountRevoked(binding)).toBe(expected)
  })

  it.each([
    ['ringing', {}, true],
    ['ended', {}, false],
    ['idle', { meetingId: 'm', conn: 'reconnecting' }, true],
    ['idle', { meetingId: 'm', conn: 'connecting', seededFromInvite: true }, false],
    ['idle', { meetingId: 'm', conn: 'failed' }, false],
  ])('know a call when it is %s with the meeting %j', (phase, meeting, expected) => {
    const { inCall } = bind({
      currentCallState: () => ({ phase }),
      conferenceState: () => ({ seededFromInvite: false, conn: 'idle', ...meeting }),
    })
    expect(inCall()).toBe(expected)
  })

  it('are none when the account changes while the device is read', async () => {
    let gen = 1
    // The snapshot before the load has generation 1 and the one after it 2, as if someone else had
    // signed in meanwhile.
    const { currentBinding } = bind({ authSnapshot: () => ({ loggedIn: true, did, gen: gen++ }) })
    expect(await currentBinding()).toBeNull()
  })
})
