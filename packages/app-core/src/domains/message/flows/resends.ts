import { coreLog } from '../../../lib/index.ts'
import {
  changeRow,
  conversationOf,
  dropRow,
  type MessageState,
  rankOf,
  rowOf,
} from '../timeline/index.ts'
import { createDelivery, type DeliveryPorts } from './delivery.ts'

export type MessageResends = ReturnType<typeof createMessageResends>

/** What becomes of own texts that did not leave at once. */
export function createMessageResends(state: MessageState, ports: DeliveryPorts) {
  const { writeMessage, deleteMessage, outbox } = ports
  const deliver = createDelivery(state, ports)

  return {
    /** Ends in the outbox's `done` or `fail`, also where the message is gone. */
    async resend(convId: string, rowId: string, reuseSeq?: number): Promise<void> {
      const row = changeRow(state, convId, rowId, (before) =>
        // A receipt told that it has arrived: only the acknowledgement is missing.
        (rankOf(before.status) ?? 0) > 0
          ? before
          : { ...before, status: 'sending', error: undefined, ts: state.serverTimeNow() },
      )
      const conversation = conversationOf(state, convId)
      if (!row || !conversation) return outbox.done(rowId)
      writeMessage(convId, row)
      coreLog().trace('tx.resend', {
        id: rowId,
        conv: convId.slice(0, 8),
        ts: row.ts,
        ol: row.order?.l,
        reuseSeq,
      })
      outbox.enqueue(convId, rowId, row.text)
      await deliver({
        conversation,
        rowId,
        text: row.text,
        reuseSeq: row.mediaSendSeq ?? reuseSeq,
        trace: { resend: true },
      })
    },

    /** Under which the text is about to leave: a receipt may be faster than the acknowledgement. */
    noteNumber(rowId: string, sentSeq: number, sentDev: string): void {
      const conversation = state.conversations.find((each) => rowOf(each, rowId))
      if (!conversation) return
      const { id: convId } = conversation
      const row = changeRow(state, convId, rowId, (before) => ({ ...before, sentSeq, sentDev }))
      if (row) writeMessage(convId, row)
    },

    markSendFailed(convId: string, rowId: string, reason: string): void {
      const row = rowOf(conversationOf(state, convId), rowId)
      // Receipts tell the truth: the peer has it.
      if (!row || (rankOf(row.status) ?? 0) > 1) return
      console.warn(`[chat] 消息落失败态 conv=${convId} msg=${rowId}`, reason)
      const failed = changeRow(state, convId, rowId, (before) => ({
        ...before,
        status: 'failed',
        error: reason,
      }))
      if (failed) writeMessage(convId, failed)
    },

    /** On this device only. */
    deleteMessageLocal(convId: string, rowId: string): void {
      const row = rowOf(conversationOf(state, convId), rowId)
      if (!row) return
      if (row.fromMe) outbox.done(rowId)
      dropRow(state, convId, rowId)
      deleteMessage(rowId)
      state.persistConversation(convId)
    },
  }
}
