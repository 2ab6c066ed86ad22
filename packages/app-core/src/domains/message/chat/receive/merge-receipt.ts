/*
 * Turns a delivered or read receipt into marks on sent messages. The marks come from the decrypted
 * body, from `ackMarks` and from what is cached for the same peer, device and kind, and
 * `resolveReceiptApply` weighs the three. A cache it returns is stored before the marks go to a
 * port, so a failed store rejects with nothing marked.
 */
import { bytesToHex } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import {
  decodeReceipt,
  type Exclusions,
  type ReceiptDiagnostics,
  type ReceiptLedger,
  type ReceiptMark,
  resolveReceiptApply,
} from '../receipts/index.ts'
import { bytesToDid } from '../wire/index.ts'
import type { ReceivedMessage } from './parsed-message.ts'

type MarkSent = (peerDid: string, marks: readonly ReceiptMark[], exclusions: Exclusions) => void

export interface MergeReceiptPorts
  extends Pick<ReceiptLedger, 'receiptCacheFor' | 'storeReceiptCache'>,
    Pick<ReceiptDiagnostics, 'noteReceiptApplied'> {
  markSentRead: MarkSent
  markSentDelivered: MarkSent
}

/** Raises the status of the messages that a device of the peer confirms. */
export async function mergeReceipt(
  ports: MergeReceiptPorts,
  message: ReceivedMessage,
): Promise<void> {
  // Whatever is not READ counts as delivered, so the caller must let only these two types through,
  // as `mergeDecrypted` does.
  const kind = message.messageType === MSG_TYPE.READ ? 'read' : 'delivered'
  const peerDid = bytesToDid(message.sender)
  const device = bytesToHex(message.deviceId)
  const ackMarks = message.ackMarks?.map(({ senderDeviceId, watermarkSeq }) => ({
    deviceHex: bytesToHex(senderDeviceId),
    seq: watermarkSeq,
  }))
  if (!message.plaintext && !ackMarks) return ports.noteReceiptApplied(message, null)

  const { apply, cache } = resolveReceiptApply({
    decoded: message.plaintext && decodeReceipt(message.plaintext),
    ackMarks: ackMarks ?? null,
    cached: await ports.receiptCacheFor(peerDid, device, kind),
  })
  if (cache) await ports.storeReceiptCache(peerDid, device, kind, cache)
  if (apply) {
    // Called detached from `ports`, so neither function may rely on `this`.
    const markSent = kind === 'read' ? ports.markSentRead : ports.markSentDelivered
    markSent(peerDid, apply.marks, apply.exclusions)
  }
  ports.noteReceiptApplied(message, apply?.marks ?? null)
}
