import { waitTransferRetry } from '../../media/index.ts'
import {
  type Conversation,
  conversationOf,
  dropRow,
  isConfirmed,
  type MessageState,
  rowOf,
} from '../../timeline/index.ts'
import {
  confirmedConversationRowId,
  createDelivery,
  type DeliveryPorts,
  type SendAck,
  type TextOutbox,
  type TextSender,
} from '../delivery.ts'

export interface PublishingPorts extends Omit<DeliveryPorts, 'outbox'> {
  /** Whether the relay would take a message now. */
  isConnected(): boolean
  markSendFailed(convId: string, rowId: string, reason: string): void
  /** Writes it to the row, for receipts and for whoever sends the message again. */
  noteNumber(rowId: string, seq: number): void
  /** The number under which the message went out, if this device has sent it before. */
  numberFor(convId: string, rowId: string, noted?: number): number | undefined
  /** Completes when the rows are on the disk, and fails where they cannot be. */
  flush(): Promise<void>
}

/** The connection may still be coming: the program has just started, or the computer was asleep. */
const CONNECTION = { checkMs: 250, checks: 60 }

/** Sends messages whose files are stored. None is sent again by itself. */
export function createMediaPublishing(state: MessageState, ports: PublishingPorts) {
  const outbox: TextOutbox = {
    enqueue() {},
    turnOf: () => undefined,
    done() {},
    /** Sent again under its number, the message is seen once, whatever becomes of the program. */
    async rememberSeq(rowId, seq) {
      ports.noteNumber(rowId, seq)
      await ports.flush()
    },
    async fail(...failure) {
      ports.markSendFailed(...failure)
    },
  }

  /** The row, and the number that it went out under. */
  function numbered(convId: string, rowId: string) {
    const row = rowOf(conversationOf(state, convId), rowId)
    if (!row?.sentDev || row.sentSeq === undefined) return
    const ack: SendAck = { seq: row.sentSeq, deviceHex: row.sentDev }
    return { row, ack }
  }

  /** In a group the own messages come back. One that does has left, whatever the relay has said. */
  function joinWithCopy(convId: string, rowId: string): void {
    function check(): void {
      const conversation = conversationOf(state, convId)
      const { row, ack } = numbered(convId, rowId) ?? {}
      if (!conversation || !ack || row?.status !== 'failed') {
        release()
        return
      }
      const id = confirmedConversationRowId(ack, conversation, row.text)
      if (!rowOf(conversation, id)?.fromMe) return
      release()
      dropRow(state, convId, rowId)
      ports.deleteMessage(rowId)
      state.noteSent({ rowId, id })
    }
    const release = state.subscribe(check)
    check()
  }

  /** Fails only when it is cancelled before the message leaves: the row tells the rest. */
  return async function publish(
    conversation: Conversation,
    rowId: string,
    signal: AbortSignal,
  ): Promise<void> {
    const { id: convId, groupId, kind } = conversation

    function canSend(): boolean {
      const send = groupId ? ports.groupSender(kind === 'privacy') : ports.sender()
      return Boolean(send) && ports.isConnected()
    }

    /** A receipt is as good as the relay's own answer. */
    const answered = (send: TextSender | null | undefined): TextSender | null | undefined =>
      send &&
      (async (...message) => {
        try {
          return await send(...message)
        } catch (error) {
          const sent = numbered(convId, rowId)
          if (sent && isConfirmed(sent.row)) return sent.ack
          throw error
        }
      })

    // Without a wait where none is needed: the next text would overtake the message.
    for (let check = 0; check < CONNECTION.checks && !canSend(); check++) {
      await waitTransferRetry(CONNECTION.checkMs, signal)
    }
    const deliver = createDelivery(state, {
      ...ports,
      outbox,
      sender: () => answered(ports.sender()),
      groupSender: (privacy) => answered(ports.groupSender(privacy)),
    })
    const noted = rowOf(conversationOf(state, convId), rowId)?.mediaSendSeq
    const reuseSeq = ports.numberFor(convId, rowId, noted)
    const outcome = await deliver({ conversation, rowId, reuseSeq })
    if ('failure' in outcome && groupId) joinWithCopy(convId, rowId)
  }
}
