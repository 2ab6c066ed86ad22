import { coreLog, orAborted } from '../../../../lib/index.ts'
import { waitTransferRetry } from '../../media/index.ts'
import {
  type Conversation,
  conversationOf,
  type MessageState,
  rowOf,
} from '../../timeline/index.ts'
import { createDelivery, type DeliveryPorts, type TextOutbox } from '../delivery.ts'

export interface MediaOutboxPorts {
  markSendFailed(convId: string, rowId: string, reason: string): void
  /** Writes it to the row, for receipts and for whoever sends the message again. */
  noteNumber(rowId: string, seq: number): void
  /** Completes when the rows are on the disk, and fails where they cannot be. */
  flush(): Promise<void>
}

/** The row keeps what the next attempt needs. */
export const createMediaOutbox = (ports: MediaOutboxPorts): TextOutbox => ({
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
})

export interface PublishingPorts extends DeliveryPorts {
  /** Where texts wait for their turn. */
  readonly texts: Pick<TextOutbox, 'enqueue' | 'turnOf' | 'done'>
  /** Whether the relay would take a message now. */
  isConnected(): boolean
  /** The number under which the message went out, if this device has sent it before. */
  numberFor(convId: string, rowId: string, noted?: number): number | undefined
}

/**
 * The connection may still be coming: the program has just started, the computer was asleep, or a relay
 * is gone, which is tried again after 20 seconds. All files that are on their way wait together.
 */
const CONNECTION = { checkMs: 250, checks: 240 }

/** Sends messages whose files are stored. Once one has failed, it is not sent again by itself. */
export function createMediaPublishing(state: MessageState, ports: PublishingPorts) {
  const { texts, outbox } = ports

  function canSend({ groupId, kind }: Conversation): boolean {
    const send = groupId ? ports.groupSender(kind === 'privacy') : ports.sender()
    return Boolean(send) && ports.isConnected()
  }

  /** Gives what there is to tell of a failure. With a number, the message may have got through. */
  async function attempt(conversation: Conversation, rowId: string) {
    const failure = { reason: '', hasNumber: false }
    const deliver = createDelivery(state, {
      ...ports,
      outbox: {
        ...outbox,
        rememberSeq(...number) {
          failure.hasNumber = true
          return outbox.rememberSeq(...number)
        },
        async fail(_, __, reason) {
          failure.reason = reason
        },
      },
    })
    const noted = rowOf(conversationOf(state, conversation.id), rowId)?.mediaSendSeq
    const reuseSeq = ports.numberFor(conversation.id, rowId, noted)
    coreLog().trace('media.publish_start', { id: rowId })
    const outcome = await deliver({ conversation, rowId, reuseSeq })
    if ('failure' in outcome) return failure
    coreLog().trace('media.publish_ok', { id: rowId })
  }

  /**
   * The message has its place among the texts from the call on. Fails only when it is cancelled
   * before it leaves: the row tells the rest.
   */
  return async function publish(convId: string, rowId: string, signal: AbortSignal): Promise<void> {
    const conversation = conversationOf(state, convId)
    const row = rowOf(conversation, rowId)
    if (!conversation || !row) return
    texts.enqueue(convId, rowId, row.text)
    try {
      let { checks } = CONNECTION
      for (;;) {
        for (; checks > 0 && !canSend(conversation); checks--) {
          await waitTransferRetry(CONNECTION.checkMs, signal)
        }
        // It does not fail with the texts before it: they are sent again, and it would not be.
        const turn = texts.turnOf(convId, rowId)?.catch(() => {})
        if (turn !== undefined) await orAborted(signal, turn)
        // One of them may have found out that the connection is gone.
        if (checks > 0 && !canSend(conversation)) continue
        const failure = await attempt(conversation, rowId)
        if (!failure) return
        const { reason, hasNumber } = failure
        const isCutOff = !hasNumber && reason.startsWith('ERR_WAKU_NOT_CONNECTED')
        if (!isCutOff || checks === 0) return await outbox.fail(convId, rowId, reason)
        checks--
        await waitTransferRetry(CONNECTION.checkMs, signal)
      }
    } finally {
      texts.done(rowId)
    }
  }
}
