/*
 * Builds the test data for calls: a terminal record of a missed call and an incoming call event.
 * Both use one fixed meeting id, so with their defaults they belong to the same call, and a test
 * passes only the fields it depends on.
 */
import { CallResult, CallTerminal, TerminalSource } from '@quorl/protocol-ts'
import type { CallEvent } from '../../message/chat/runtime/index.ts'
import { ALICE, BOB } from '../../message/testing/account.ts'

export const MEETING = 'M'.repeat(22)

/** A call that nobody answered, as a device tells it that took part. */
export const missed = (more: Partial<CallTerminal> = {}): CallTerminal =>
  CallTerminal.fromPartial({
    meetingId: MEETING,
    result: CallResult.CALL_RESULT_MISSED,
    source: TerminalSource.TERMINAL_SOURCE_LOCAL,
    endedAtMs: 61_000n,
    callerDid: BOB,
    ...more,
  })

/** Bob's, at Alice's. */
export function event(
  ref: string,
  type: CallEvent['signal']['type'],
  {
    receivedAt = 0,
    peerDid = BOB,
    fromSelf = false,
    ...signal
  }: {
    receivedAt?: number
    peerDid?: string
    fromSelf?: boolean
  } & Partial<CallEvent['signal']['signal']> = {},
): CallEvent {
  // The passed signal fields come last, so a given meetingId or ts wins over the default.
  const whole = { meetingId: MEETING, ts: 1, ...signal }
  return {
    accountDid: ALICE,
    ref,
    source: 'waku',
    receivedAt,
    signal: { type, peerDid, fromSelf, signal: whole },
  }
}
