/*
 * Runs the signaling module against mocked ports and a clock that the test moves by hand. Outgoing
 * cases look at the bytes, message types and attempts that reach send; incoming ones look at what
 * onSignal is given and whether the message counts as consumed.
 */
import { CallResult } from '@quorl/protocol-ts'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { CALL_MSG_TYPE, decodeCallSignal, encodeCallSignal } from '../message/chat/wire/index.ts'
import { ALICE, BOB } from '../message/testing/account.ts'
import { createSignalingModule, type SignalingClientPorts } from './signaling-client.ts'
import { missed } from './testing/events.ts'

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

/**
 * Makes an id of 22 characters: meeting(1) is nineteen A, the digit 1 and two more A.
 */
const meeting = (index: number) => `${'A'.repeat(20)}${index}`.slice(-20).padEnd(22, 'A')

/**
 * The clock is an object, so that a test can move the time after the module was built.
 */
function client(now = 0) {
  const clock = { now }
  const send = vi.fn<SignalingClientPorts['send']>(async () => 7)
  const onSignal = vi.fn<SignalingClientPorts['onSignal']>(async () => {})
  const onThrottled = vi.fn()
  const signaling = createSignalingModule({
    send,
    onSignal,
    onThrottled,
    warmInviteTargets() {},
    serverTimeNow: () => clock.now,
  })
  return Object.assign(signaling, { clock, send, onSignal, onThrottled })
}

const arrived = (messageType: number, plaintext: Uint8Array | null) => ({
  messageType,
  plaintext,
  peerDid: BOB,
  fromSelf: false,
  context: { accountDid: ALICE, ref: 'a', source: 'waku' as const, receivedAt: 0 },
})

it('sends an invitation with its time and limit, and how the call ended as it is', async () => {
  const { invite, terminal, send, hasSeen } = client(5)
  await invite(BOB, 'video', { meetingId: meeting(1) })
  const [[, body, type]] = send.mock.calls
  expect([type, decodeCallSignal(type, body)?.signal]).toEqual([
    CALL_MSG_TYPE.INVITE_VIDEO,
    { meetingId: meeting(1), ts: 5, ttlMs: 60_000 },
  ])
  expect(hasSeen(meeting(1))).toBe(true)
  await terminal(BOB, missed())
  await terminal(BOB, missed({ result: CallResult.CALL_RESULT_BUSY }))
  // Only a missed call travels under the type for missed calls, 26; a busy one, like other
  // endings, goes as a hangup, 25.
  expect(send.mock.calls.slice(1).map(([, , sent]) => sent)).toEqual([26, 25])
})

// A throttled signal is tried three times with waits of 200 and 500 ms, 700 in all. Another error
// is passed on at once, without a wait or a notice.
it.each([
  ['RLN: too many', 3, [1, 2, 3], 700],
  ['ERR_NETWORK', 1, [], 0],
])(
  'gives up a signal that fails with %s after %s attempts',
  async (why, attempts, told, waited) => {
    vi.useFakeTimers({ now: 0 })
    onTestFinished(() => void vi.useRealTimers())
    const { ringing, send, onThrottled } = client()
    send.mockRejectedValue(new Error(why))
    // The catch is attached before the timers run, or the rejection would count as unhandled.
    const outcome = ringing(BOB, meeting(1)).catch(({ message }) => message)
    await vi.runAllTimersAsync()
    expect([await outcome, send.mock.calls.length, Date.now()]).toEqual([why, attempts, waited])
    expect(onThrottled.mock.calls.map(([{ attempt }]) => attempt)).toEqual(told)
  },
)

it('hands over each invitation once, and a late one as a missed call', async () => {
  // Sent at 1,000 with a limit of 60,000, an invitation still rings at exactly 61,000.
  const { handleInboundSettled, onSignal, clock } = client(61_000)
  const invitation = (index: number) =>
    encodeCallSignal({ meetingId: meeting(index), ts: 1000, ttlMs: 60_000 })
  const take = (type: number, body: Uint8Array | null) => handleInboundSettled(arrived(type, body))
  const { INVITE_AUDIO, RINGING } = CALL_MSG_TYPE
  await take(INVITE_AUDIO, invitation(1))
  await take(INVITE_AUDIO, invitation(1))
  // One millisecond past the limit turns the next invitation into a missed call.
  clock.now++
  await take(INVITE_AUDIO, invitation(2))
  expect(onSignal.mock.calls.map(([{ type }]) => type)).toEqual(['call.invite', 'call.missed'])
  // A call signal without plaintext or with an unreadable body is consumed but not handed on; type
  // 31 is no call signal and is left to others.
  const damaged = [take(RINGING, null), take(RINGING, new Uint8Array([0x5b])), take(31, null)]
  expect(await Promise.all(damaged)).toEqual([true, true, false])
  expect(onSignal).toHaveBeenCalledTimes(2)
})
