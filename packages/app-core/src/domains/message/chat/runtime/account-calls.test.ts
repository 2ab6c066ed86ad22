/*
 * Tests the call side of an account on Bob's installation, with the signaling module and the event
 * ingress faked. Signals enter through the `onSignal` that the calls hand to the signaling module,
 * and leave at the handlers a test sets. Answers to a meeting end in the mocked `accept`, while
 * envelopes are sealed with the real sessions of the scene.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { hexToBytes, utf8 } from '../../../../lib/index.ts'
import { decodeBundle } from '../../../../lib/proto/index.ts'
import { start } from '../receive/testing/installation.ts'
import { aliceAndBob, diskOf, quiet } from '../receive/testing/scenes.ts'
import { type AccountCallsPorts, createAccountCalls } from './account-calls.ts'
import type { CallEventIngress, InboundCallSignal, SignalingClient } from './call-ports.ts'
import { NO_CALLS } from './testing/no-calls.ts'

beforeEach(quiet)

async function bobsCalls() {
  const scene = await aliceAndBob()
  const { b } = scene
  const accept = vi.fn<SignalingClient['accept']>(async () => 7)
  const createSignalingModule = vi.fn<AccountCallsPorts['createSignalingModule']>(() => ({
    reset() {},
    accept,
    handleInboundSettled: async () => {},
  }))
  const bind = vi.fn<CallEventIngress['bind']>()
  const callEventIngress: CallEventIngress = {
    ...NO_CALLS.callEventIngress,
    bind,
    // Hands the event straight to the bound consumer and lets its error through, so a missing
    // handler shows up as a rejected `onSignal`.
    async accept(event) {
      const [[consumer]] = bind.mock.calls
      if (!consumer.accepts(event)) return 'buffered'
      await consumer.consume(event)
      return 'delivered'
    },
  }
  const calls = createAccountCalls({
    ...NO_CALLS,
    createSignalingModule,
    callEventIngress,
    pushLog() {},
    callTag: () => '',
    chatKv: () => b.storage.kv,
    warmStoreDevices() {},
    serverTimeNow: () => Date.now(),
    session: () => b.deps.session,
    transport: () => null,
    sameAccount: b.host.sameAccount,
    sendPlaintext: b.sendPlaintext,
  })
  // Relies on `createAccountCalls` building the signaling module at once; otherwise there is no
  // call to take apart.
  const [[{ onSignal }]] = createSignalingModule.mock.calls
  return { ...scene, ...calls, accept, onSignal }
}

it.each([
  ['call.invite', 'setMeetingDirectHandler', 'setCallSignalHandler'],
  ['call.group_rekey', 'setCallSignalHandler', 'setMeetingDirectHandler'],
] as const)(
  'fails %s, so that it is kept, until its handler is there',
  async (type, other, own) => {
    const calls = await bobsCalls()
    const signal: InboundCallSignal = {
      type,
      signal: { meetingId: 'meeting', ts: 1 },
      peerDid: calls.alice,
      fromSelf: false,
    }
    const context = { accountDid: calls.bob, ref: '0a10', source: 'waku', receivedAt: 1 } as const
    const handler = vi.fn()
    // The wrong handler goes first, to show that it does not stand in for the right one.
    calls[other](handler)
    await expect(calls.onSignal(signal, context)).rejects.toThrow('is not bound yet')
    calls[own](handler)
    await calls.onSignal(signal, context)
    // Exactly one call: setting the handler does not replay the failed signal, which has to be
    // delivered again.
    expect(handler.mock.calls).toEqual([[{ ...signal, notificationRef: '0a10' }]])
  },
)

describe('the answer to a meeting', () => {
  it.each([
    ['is sent again', 1, true, [0, 500], 7],
    ['is given up after three attempts', 3, true, [0, 500, 2_000], 'ERR_NETWORK'],
    ['does not leave under another account', 1, false, [0], expect.stringMatching('changed')],
  ])('%s', async (_, failures, staysSignedIn, times, outcome) => {
    const { alice, b, accept, answerConference } = await bobsCalls()
    // Faked after the setup, and from 0, so that `Date.now()` gives the milliseconds since the
    // first attempt.
    vi.useFakeTimers({ now: 0 })
    onTestFinished(() => void vi.useRealTimers())
    const attempts: number[] = []
    accept.mockImplementation(async () => {
      // The account changes while the first attempt is under way, so the check before the next one
      // has to notice it.
      b.state.isCurrent = staysSignedIn
      // `push` returns the number of this attempt: with 1 failure the first throws and the second,
      // at 500 ms, returns 7.
      if (attempts.push(Date.now()) <= failures) throw new Error('ERR_NETWORK')
      return 7
    })
    // Caught before the timers run, so that a rejection meanwhile does not go unhandled.
    const answer = answerConference(alice, 'meeting').catch(({ message }) => message)
    await vi.runAllTimersAsync()
    expect([attempts, await answer]).toEqual([times, outcome])
  })
})

it('seals an envelope for one device once it has a session, and publishes nothing', async () => {
  const { world, alice, alicesAccount, a, b, prepareMeetingEnvelope } = await bobsCalls()
  // A second device for Alice makes an envelope for her whole account differ from one for a single
  // device.
  await start(world, await diskOf(alicesAccount))
  const device = hexToBytes(a.deps.session.deviceId)
  const wraps = async () =>
    decodeBundle(await prepareMeetingEnvelope(alice, utf8('offer'), device)).wraps.length
  // The entries are awaited in order: the first envelope has 2 wraps and leaves a session behind,
  // so the second needs just 1.
  expect([await wraps(), await wraps(), b.published]).toEqual([2, 1, []])
})
