import { anchorFromLocalId } from '../../../../lib/index.ts'
import { isMediaPayload } from '../../frames/index.ts'
import {
  anchorOfRowId,
  type ChatMessage,
  type Conversation,
  isConfirmed,
  type MessageState,
  rowOf,
} from '../../timeline/index.ts'
import {
  confirmedConversationRowId,
  createDelivery,
  type DeliveryPorts,
  type SendAck,
} from '../delivery.ts'

export interface LeftRowsPorts extends DeliveryPorts {
  isSending(convId: string, rowId: string): boolean
  markSendFailed(convId: string, rowId: string, reason: string): void
}

/** What the relay has answered, or would have, once the message had a number. */
const ackOf = ({ sentSeq: seq, sentDev: deviceHex }: ChatMessage): SendAck | undefined =>
  seq !== undefined && deviceHex ? { seq, deviceHex } : undefined

/** Still under the id that it was shown with first, which nobody else knows. */
const isUnnamed = ({ id, fromMe, text }: ChatMessage): boolean =>
  fromMe && isMediaPayload(text) && anchorFromLocalId(anchorOfRowId(id)) === null

function hasArrived(conversation: Conversation, row: ChatMessage, ack: SendAck): boolean {
  const copyId = confirmedConversationRowId(ack, conversation, row.text)
  return isConfirmed(row) || rowOf(conversation, copyId)?.fromMe === true
}

/**
 * Gives what settles messages whose send has not seen their end: the program has ended before, or
 * the relay's answer was lost. It is to be called whenever rows have come or changed: old ones are
 * loaded late, and in a group the own messages come back.
 */
export function createLeftRows(state: MessageState, ports: LeftRowsPorts): () => void {
  const settled = new WeakSet<Conversation['messages']>()
  let isDue = false

  function settle(conversation: Conversation, row: ChatMessage): void {
    const { id: convId } = conversation
    const ack = ackOf(row)
    if (ack && hasArrived(conversation, row, ack)) {
      const answered = () => async () => ack
      const deliver = createDelivery(state, { ...ports, sender: answered, groupSender: answered })
      void deliver({ conversation, rowId: row.id })
    } else if (row.status === 'sending') {
      ports.markSendFailed(convId, row.id, 'ERR_TRANSFER_INTERRUPTED')
    }
  }

  function settleAll(): void {
    isDue = false
    for (const conversation of state.conversations) {
      const { id: convId, messages } = conversation
      if (settled.has(messages)) continue
      const unnamed = messages.filter(isUnnamed)
      const left = unnamed.filter(({ id }) => !ports.isSending(convId, id))
      if (left.length === unnamed.length) settled.add(messages)
      for (const row of left) settle(conversation, row)
    }
  }

  return () => {
    if (isDue) return
    isDue = true
    queueMicrotask(settleAll) // a row is shown a moment before its send begins
  }
}
