/*
 * Picks for each message the function that its send reports its steps to: a watcher of receipts,
 * of ending calls or of invitations, or one that does nothing. The sender asks for it once, before
 * the first step, and passes it along to the search for targets and to sealing, so the step names
 * used there must match the keys of the receipt table.
 */
import { bytesToHex, didHex } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import { CALL_MSG_TYPE, decodeCallSignal } from '../wire/index.ts'
import type { MessageHeader } from './outbound-message.ts'

type Details = Readonly<Record<string, unknown>>
export type Trace = (step: string, details?: Details) => void

/** Where the time goes while somebody waits for a call, or for a receipt. */
export interface SendTracePorts {
  hangupTrace(meetingId: string, stage: string): Trace | undefined
  inviteTrace(meetingId: string, stage: string): Trace | undefined
  receiptTrace(stage: string, context: Details): Trace
}

const { INVITE_AUDIO, INVITE_VIDEO, CANCEL, HANGUP } = CALL_MSG_TYPE
const { DELIVERED, READ } = MSG_TYPE

/** Receipts are many: of their steps, these are noted, by these names. */
const RECEIPT_EVENTS: Readonly<Record<string, string>> = {
  peer_devices_done: 'devices_ready',
  skipped: 'skipped',
  order_wait: 'order_wait',
  lock_wait: 'lock_wait',
  lock_acquired: 'lock_acquired',
  publish_start: 'publish',
}

const short = (hex: string): string => hex.slice(0, 12)

/** Most messages are followed by nobody. */
export function traceSend(
  { hangupTrace, inviteTrace, receiptTrace }: SendTracePorts,
  peerDid: string,
  plaintext: Uint8Array,
  { messageType = MSG_TYPE.UNSPECIFIED, ack }: MessageHeader,
): Trace {
  if (messageType === DELIVERED || messageType === READ) {
    // Each mark turns into something like `a1b2c3d4e5f6:41`, the start of the device id and the
    // number. Without an `ack` the receipt is still traced, with `marks` undefined.
    const marks = ack?.marks.map(
      ({ senderDeviceId, watermarkSeq }) => `${short(bytesToHex(senderDeviceId))}:${watermarkSeq}`,
    )
    const context = { peer: short(didHex(peerDid)), type: messageType, marks: marks?.join(',') }
    const mark = receiptTrace('receipt_prepare', context)
    return (step, details) => {
      // `peer_devices_done` is passed on as `devices_ready`, while a step outside the table, such
      // as `encrypted`, is dropped.
      if (Object.hasOwn(RECEIPT_EVENTS, step)) mark(RECEIPT_EVENTS[step], details)
    }
  }
  const starts = new Map<number, typeof hangupTrace>([
    [HANGUP, hangupTrace],
    [CANCEL, hangupTrace],
    [INVITE_AUDIO, inviteTrace],
    [INVITE_VIDEO, inviteTrace],
  ])
  const start = starts.get(messageType)
  // The plaintext is decoded only for the four call types above. Without a meeting id, or where
  // the port answers undefined, the silent function is used, so callers need no check.
  const meetingId = start && decodeCallSignal(messageType, plaintext)?.signal.meetingId
  return (meetingId && start(meetingId, 'relay')) || (() => {})
}
