import { anchorFromLocalId, coreLog } from '../../../lib/index.ts'
import { isMediaPayload, mediaFrameReady, parseMedia } from '../frames/index.ts'
import {
  anchorOfRowId,
  type ChatMessage,
  changeRow,
  conversationOf,
  dropRows,
  isConfirmed,
  type MessageState,
  rowOf,
  suffixedRowId,
} from '../timeline/index.ts'
import { createConfirmation, createDelivery, type DeliveryPorts, type SendAck } from './delivery.ts'

/** The text of a file that was never uploaded names nothing that the peer could fetch. */
function lacksContent(row: ChatMessage | undefined): boolean {
  if (!row || !isMediaPayload(row.text)) return row?.text === ''
  const frame = parseMedia(row.text)
  return !frame || !mediaFrameReady(frame)
}

/** On its way, a message has its number already. */
function numberedName(row: ChatMessage): string {
  const { id, sentDev, sentSeq } = row
  const isConfirmedId = anchorFromLocalId(anchorOfRowId(id)) !== null
  if (isConfirmedId || !sentDev || sentSeq === undefined) return suffixedRowId(row)
  return suffixedRowId({ ...row, id: `${sentDev}:${sentSeq}` })
}

/**
 * By which a message is known where it comes again. One that was sent twice does so under its number,
 * with another nonce.
 */
export const namesOfMessage = (row: ChatMessage): readonly string[] =>
  row.nonce ? [numberedName(row), row.nonce] : [numberedName(row)]

export type MessageResends = ReturnType<typeof createMessageResends>

/** What becomes of own texts that did not leave at once. */
export function createMessageResends(state: MessageState, ports: DeliveryPorts) {
  const { writeMessage, deleteMessage, outbox } = ports
  const deliver = createDelivery(state, ports)
  const confirm = createConfirmation(state, ports)

  function markSendFailed(convId: string, rowId: string, reason: string): void {
    const row = rowOf(conversationOf(state, convId), rowId)
    if (!row || isConfirmed(row)) return
    console.warn(`[chat] 消息落失败态 conv=${convId} msg=${rowId}`, reason)
    const failed: ChatMessage = { ...row, status: 'failed', error: reason }
    changeRow(state, convId, rowId, () => failed)
    writeMessage(convId, failed)
  }

  /** On this device only. */
  function deleteMessagesLocal(convId: string, rowIds: readonly string[]): void {
    const conversation = conversationOf(state, convId)
    const rows = rowIds.flatMap((id) => rowOf(conversation, id) ?? [])
    if (rows.length === 0) return
    for (const { id, fromMe } of rows) if (fromMe) outbox.done(id)
    dropRows(state, convId, new Set(rowIds))
    for (const row of rows) {
      for (const name of namesOfMessage(row)) deleteMessage(row.id, name)
    }
    state.persistConversation(convId)
  }

  return {
    markSendFailed,

    /** Ends in the outbox's `done` or `fail`, also where the message is gone. */
    async resend(convId: string, rowId: string, reuseSeq?: number): Promise<void> {
      if (lacksContent(rowOf(conversationOf(state, convId), rowId))) {
        outbox.done(rowId)
        return markSendFailed(convId, rowId, 'MEDIA_SOURCE_UNAVAILABLE')
      }
      const row = changeRow(state, convId, rowId, (before) =>
        // A receipt told that it has arrived: only the acknowledgement is missing.
        isConfirmed(before)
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
        reuseSeq: row.mediaSendSeq ?? reuseSeq,
        trace: { resend: true },
      })
    },

    /** Notes the number under which a message leaves: a receipt may come before the acknowledgement. */
    noteNumber(rowId: string, sentSeq: number, sentDev: string): void {
      const conversation = state.conversations.find((each) => rowOf(each, rowId))
      if (!conversation) return
      const { id: convId } = conversation
      const row = changeRow(state, convId, rowId, (before) => {
        const media = isMediaPayload(before.text) && { mediaSendSeq: sentSeq }
        return { ...before, sentSeq, sentDev, ...media }
      })
      if (row) writeMessage(convId, row)
    },

    /**
     * A group gives the account its own texts back: such a one has left, whatever became of the relay's
     * answer. After a disk was put back from a copy, another text can have the number.
     */
    confirmReturned(convId: string, text: string, ack: SendAck): void {
      const conversation = conversationOf(state, convId)
      const row = conversation?.messages.find(
        ({ id, sentSeq, sentDev, text: own }) =>
          sentSeq === ack.seq &&
          sentDev === ack.deviceHex &&
          own === text &&
          anchorFromLocalId(anchorOfRowId(id)) === null,
      )
      if (!conversation || !row) return
      const { written } = confirm({ conversation, rowId: row.id }, text, ack)
      outbox.done(row.id, written)
    },

    deleteMessagesLocal,
    deleteMessageLocal: (convId: string, rowId: string): void =>
      deleteMessagesLocal(convId, [rowId]),
  }
}
