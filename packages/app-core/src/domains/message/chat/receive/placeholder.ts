import { bytesToHex, type MessageOrder } from '../../../../lib/index.ts'
import { decodeMessage, MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { PendingInboundItem } from '../dependencies.ts'
import type { ReceiptLedger } from '../receipts/index.ts'
import { wantsPlaceholder } from './journal-policy.ts'
import { envelopeFromMessage, whenShown } from './parsed-message.ts'

export interface PlaceholderPort {
  /** Shows that a message could not be received, unless something with this id is there. */
  appendUndecryptable(
    peerDid: string,
    row: { readonly id: string; readonly ts: number; readonly order?: MessageOrder },
  ): void
}

function whenSent({ wire, firstSeen }: PendingInboundItem): { ts: number; order?: MessageOrder } {
  try {
    return whenShown(envelopeFromMessage(decodeMessage(wire)))
  } catch {
    return { ts: firstSeen }
  }
}

/** An account's devices tell each other so what it has left. It never has a row. */
function isOwnNotice({ messageType, senderHex, wire }: PendingInboundItem): boolean {
  if (messageType !== MSG_TYPE.SYSTEM) return false
  try {
    return bytesToHex(decodeMessage(wire).receiver) === senderHex
  } catch {
    return false
  }
}

const isOwed = (row: PendingInboundItem): boolean =>
  row.peerDid !== '' && wantsPlaceholder(row.messageType) && !isOwnNotice(row)

/**
 * Later ones had opened when it came, or its placeholder was shown: either is there still, or the user
 * has deleted it since.
 */
const wasShown = ({ plaintext, gen }: PendingInboundItem): boolean => plaintext === null && gen < 0

/** False where nobody would miss the message, or nobody knows whose conversation it belongs to. */
export function placeOwed(
  { appendUndecryptable }: PlaceholderPort,
  row: PendingInboundItem,
): boolean {
  if (!isOwed(row) || wasShown(row)) return false
  appendUndecryptable(row.peerDid, { id: row.id, ...whenSent(row) })
  return true
}

export interface LossPorts extends PlaceholderPort, Pick<ReceiptLedger, 'recordLost'> {}

/**
 * Shows that these messages will not come. Their senders are never told that they were read, which
 * the journal sees to only as long as it has them.
 */
export async function giveUpOn(
  ports: LossPorts,
  rows: readonly PendingInboundItem[],
): Promise<void> {
  for (const row of rows) {
    placeOwed(ports, row)
    if (isOwed(row)) await ports.recordLost(row.peerDid, row.deviceHex, row.seq)
  }
}
