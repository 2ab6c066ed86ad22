import { coreLog } from '../../../../lib/index.ts'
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

/** Messages with files do not wait: the row keeps what the next attempt needs. */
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
  /** Whether the relay would take a message now. */
  isConnected(): boolean
  /** The number under which the message went out, if this device has sent it before. */
  numberFor(convId: string, rowId: string, noted?: number): number | undefined
}

/** The connection may still be coming: the program has just started, or the computer was asleep. */
const CONNECTION = { checkMs: 250, checks: 60 }

/** Sends messages whose files are stored. None is sent again by itself. */
export function createMediaPublishing(state: MessageState, ports: PublishingPorts) {
  const deliver = createDelivery(state, ports)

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

    // Without a wait where none is needed: the next text would overtake the message.
    for (let check = 0; check < CONNECTION.checks && !canSend(); check++) {
      await waitTransferRetry(CONNECTION.checkMs, signal)
    }
    const noted = rowOf(conversationOf(state, convId), rowId)?.mediaSendSeq
    const reuseSeq = ports.numberFor(convId, rowId, noted)
    coreLog().trace('media.publish_start', { id: rowId })
    const outcome = await deliver({ conversation, rowId, reuseSeq })
    if (!('failure' in outcome)) coreLog().trace('media.publish_ok', { id: rowId })
  }
}
