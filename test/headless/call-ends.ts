import { CallMediaType, CallResult, CallTerminal, TerminalSource } from '@quorl/protocol-ts'

let meetings = 0

/** How a call ended, as a device of either side tells it. */
export function ended(callerDid: string, more: Partial<CallTerminal> = {}): CallTerminal {
  const endedAtMs = BigInt(Date.now())
  return CallTerminal.fromPartial({
    meetingId: `${++meetings}`.padStart(22, 'A'),
    source: TerminalSource.TERMINAL_SOURCE_LOCAL,
    result: CallResult.CALL_RESULT_MISSED,
    mediaType: CallMediaType.CALL_MEDIA_TYPE_AUDIO,
    endedAtMs,
    callerDid,
    ...more,
  })
}
