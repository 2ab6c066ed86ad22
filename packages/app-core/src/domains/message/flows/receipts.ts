import { anchorFromLocalId, coreLog } from '../../../lib/index.ts'
import {
  type Exclusions,
  isExcluded,
  type ReceiptDiagnostics,
  type ReceiptMark,
} from '../chat/receipts/index.ts'
import {
  anchorOfRowId,
  type ChatMessage,
  type Conversation,
  conversationOfGroup,
  conversationWith,
  type MessageState,
  type MessageStorage,
  privacyReadReference,
  type RowChange,
  rankOf,
} from '../timeline/index.ts'

export interface ReceiptApplicationPorts
  extends Pick<ReceiptDiagnostics, 'noteReceiptState'>,
    Pick<MessageStorage, 'changeStoredRows'> {
  writeMessage(convId: string, row: ChatMessage): void
}

type Target = 'delivered' | 'read'

const BELOW = { delivered: ['sending', 'sent'], read: ['sending', 'sent', 'delivered'] } as const

interface Receipt {
  readonly target: Target
  readonly marks: readonly ReceiptMark[]
  /** What the peer refused, by sending device. */
  readonly exclusions?: Exclusions
  /** The rows that were read, where numbers alone do not tell. */
  readonly references?: readonly string[]
}

/** Earlier builds kept only the first half of an anonymous key. */
function sendingDeviceOf({ kind }: Conversation, row: ChatMessage): string | undefined {
  const { sentDev, sentSeq } = row
  if (kind !== 'privacy' || sentDev?.length !== 32) return sentDev
  const anchor = anchorFromLocalId(anchorOfRowId(row.id))
  const isItsKey = anchor?.seq === sentSeq && anchor?.deviceHex.startsWith(sentDev)
  return isItsKey ? anchor?.deviceHex : sentDev
}

/** The anchors under which more than one own row stands. */
const sharedAnchors = ({ messages }: Conversation): Set<string> =>
  new Set(
    messages
      .filter(({ id, fromMe }) => fromMe && id.includes('~'))
      .map(({ id }) => anchorOfRowId(id)),
  )

/**
 * Anybody in a group can claim a device id. Who has read what another member wrote under it need not
 * have read the own texts before that.
 */
function isOfOthers({ messages }: Conversation, { deviceHex, seq }: ReceiptMark): boolean {
  const device = deviceHex.toLowerCase()
  const named = messages.filter(({ fromMe, sentDev, sentSeq, order }) =>
    fromMe
      ? sentSeq === seq && sentDev?.toLowerCase() === device
      : order?.seq === seq && order.dev === device,
  )
  return named.length > 0 && named.every(({ fromMe }) => !fromMe)
}

/** Tells of an own row whether the receipt confirms it, and for which device. */
function confirmation(conversation: Conversation, receipt: Receipt) {
  const { marks, exclusions = {}, references } = receipt
  const highest = new Map<string, number>()
  for (const { deviceHex, seq } of marks) {
    const device = deviceHex.toLowerCase()
    highest.set(device, Math.max(highest.get(device) ?? seq, seq))
  }
  const forAnyDevice = conversation.groupId ? -1 : Math.max(...highest.values())
  const read = references && new Set(references)
  const shared =
    conversation.kind === 'privacy' && !read ? sharedAnchors(conversation) : new Set<string>()

  return (row: ChatMessage, seq: number): { device?: string } | undefined => {
    const device = sendingDeviceOf(conversation, row)
    const watermark = device ? (highest.get(device.toLowerCase()) ?? -1) : forAnyDevice
    if (seq > watermark || shared.has(`${device}:${seq}`)) return
    // A higher number says nothing of a text that is not known to have left: it was overtaken.
    if (row.status === 'sending' && seq !== watermark) return
    if (read && !read.has(privacyReadReference(row) ?? '')) return
    if (isExcluded(exclusions[row.sentDev?.toLowerCase() ?? ''] ?? [], seq)) return
    return { device }
  }
}

export type ReceiptApplication = ReturnType<typeof createReceiptApplication>

/** A receipt names no message: it says up to which number of a device all of them have come. */
export function createReceiptApplication(state: MessageState, ports: ReceiptApplicationPorts) {
  const { writeMessage, noteReceiptState } = ports

  function apply(conversation: Conversation | undefined, receipt: Receipt): void {
    const { target, marks } = receipt
    if (!conversation || marks.length === 0) return
    const { id: convId, groupId } = conversation
    const confirmationOf = confirmation(conversation, receipt)
    const targetRank = rankOf(target) ?? 0

    const raise: RowChange = (row) => {
      const { fromMe, sentSeq, status } = row
      const rank = rankOf(status) ?? -1
      if (!fromMe || sentSeq === undefined || rank < 0 || rank >= targetRank) return row
      const confirmed = confirmationOf(row, sentSeq)
      return confirmed ? { ...row, status: target, sentDev: confirmed.device } : row
    }

    const messages = conversation.messages.map(raise)
    const raised = messages.filter((row, index) => row !== conversation.messages[index])
    state.replace(convId, (latest) => ({ ...latest, messages }))
    for (const row of raised) {
      if (!groupId) noteReceiptState(row.id, row.sentDev, row.sentSeq ?? 0, target)
      writeMessage(convId, row)
    }
    const sentBy = marks.map(({ deviceHex }) => deviceHex.toLowerCase())
    ports.changeStoredRows(convId, { sentBy, statuses: BELOW[target] }, raise)
    coreLog().trace('tx.receipt', {
      conv: convId.slice(0, 8),
      kind: target,
      marks: marks.map(({ deviceHex, seq }) => `${deviceHex.slice(0, 8)}:${seq}`).join(','),
      n: raised.length,
      ids: raised
        .slice(0, 20)
        .map(({ id }) => id)
        .join(','),
    })
  }

  return {
    markSentDelivered: (
      peerDid: string,
      marks: readonly ReceiptMark[],
      exclusions?: Exclusions,
    ): void => apply(conversationWith(state, peerDid), { target: 'delivered', marks, exclusions }),

    markSentRead: (peerDid: string, marks: readonly ReceiptMark[], exclusions?: Exclusions): void =>
      apply(conversationWith(state, peerDid), { target: 'read', marks, exclusions }),

    markGroupSentRead(
      groupId: string,
      marks: readonly ReceiptMark[],
      references?: readonly string[],
    ): void {
      const conversation = conversationOfGroup(state, groupId)
      if (!conversation) return
      const own = marks.filter((mark) => !isOfOthers(conversation, mark))
      apply(conversation, { target: 'read', marks: own, references })
    },
  }
}
