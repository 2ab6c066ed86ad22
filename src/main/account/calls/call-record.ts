import type { CallRecord } from '@quorl/app-core/domains/call'
import type { CallEvent } from '@quorl/app-core/domains/message/chat/runtime'
import { CallMediaType, CallResult } from '@quorl/protocol-ts'
import { callRecordSummary } from '../../../bridge/calls/index.ts'

const results = new Map<number, CallRecord['result']>([
  [CallResult.CALL_RESULT_ANSWERED, 'answered'],
  [CallResult.CALL_RESULT_CANCELED, 'canceled'],
  [CallResult.CALL_RESULT_REJECTED, 'rejected'],
  [CallResult.CALL_RESULT_BUSY, 'busy'],
  [CallResult.CALL_RESULT_MISSED, 'missed'],
  [CallResult.CALL_RESULT_FAILED, 'failed'],
])

const mediaTypes = new Map<number, CallRecord['mediaType']>([
  [CallMediaType.CALL_MEDIA_TYPE_AUDIO, 'audio'],
  [CallMediaType.CALL_MEDIA_TYPE_VIDEO, 'video'],
])

/** What the conversation keeps of a call; nothing unless the event tells how one of the two ended. */
export function desktopCallRecord(event: CallEvent): CallRecord | undefined {
  const { accountDid, ref: notificationRef, receivedAt, signal } = event
  const { terminal } = signal.signal
  if (!terminal) return
  const { meetingId, callerDid } = terminal
  const result = results.get(terminal.result)
  const mediaType = mediaTypes.get(terminal.mediaType)
  if (!result || !mediaType || ![accountDid, signal.peerDid].includes(callerDid)) return

  const outgoing = callerDid === accountDid
  const durationMs = Number(terminal.durationMs)
  return {
    meetingId,
    accountDid,
    notificationRef,
    // A peer's clock may be years ahead, and whatever stands above an unread row counts as read.
    ts: Math.min(Number(terminal.endedAtMs), receivedAt),
    observation: { origin: 'peer', terminal },
    result,
    mediaType,
    durationMs,
    outgoing,
    text: callRecordSummary({ result, mediaType, durationMs, fromMe: outgoing }),
  }
}
