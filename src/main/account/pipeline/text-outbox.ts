import {
  type ChatMessage,
  type Conversation,
  conversationOf,
  createMessageResends,
  type DeliveryPorts,
  failureReason,
  type MessageState,
  rowOf,
  suffixedRowId,
  type TextOutbox,
  withRow,
} from '@quorl/app-core/domains/message'
import {
  createOutbox,
  type OutboxItem,
  type OutboxMedia,
} from '@quorl/app-core/domains/message/chat/outbox'
import { LOCAL_SYSTEM_DEV } from '@quorl/app-core/lib'
import type { DesktopDatabase } from '@quorl/persistence/database'
import type { AccountTransferWork } from '../attachments/index.ts'
import type { ConversationData } from '../data/index.ts'

export type OutboxData = Pick<ConversationData, 'chats' | 'deviceId' | 'messages' | 'outboxRows'>

export interface TextOutboxPorts extends Omit<DeliveryPorts, 'outbox'> {
  readonly work: AccountTransferWork
  readonly media: OutboxMedia<DesktopDatabase, ChatMessage>
  isConnected(): boolean
  conversationIdForGroup(groupId: string): string | undefined
  /** The key that signs for the account in a privacy group. */
  signPub(groupId: string): string | undefined
}

/** Joins the stored queue of unconfirmed texts with their rows on the timeline. */
export function createTextOutbox(state: MessageState, data: OutboxData, ports: TextOutboxPorts) {
  const { chats, deviceId, messages, outboxRows } = data
  const { work, media, conversationIdForGroup } = ports

  async function isStored(convId: string, rowId: string): Promise<boolean> {
    const db = messages.persistable()
    return db !== null && chats.hasMessage(db, rowId, convId)
  }

  /**
   * A text that has waited long may stand above the loaded rows: loads pages up to it. False where
   * a page cannot be read now.
   */
  async function loadUpTo(convId: string, rowId: string): Promise<boolean> {
    for (;;) {
      const before = conversationOf(state, convId)
      if (!before?.hasMore || rowOf(before, rowId) || !(await isStored(convId, rowId))) return true
      await messages.loadOlderMessages(convId)
      const after = conversationOf(state, convId)
      if (after?.hasMore && after.messages[0] === before.messages[0]) return false
    }
  }

  /** Who counts the account's messages there: this device, or a key that stands for it. */
  function counterOf(conversation: Conversation | undefined): string {
    const { kind, groupId } = conversation ?? {}
    return (kind === 'privacy' && groupId && ports.signPub(groupId)) || deviceId
  }

  /** A number means something only for the device or key that took it. */
  function numberFor(convId: string, rowId: string, queued?: number): number | undefined {
    const conversation = conversationOf(state, convId)
    const counter = counterOf(conversation)
    const { sentDev = counter, sentSeq = queued } = rowOf(conversation, rowId) ?? {}
    return sentDev === counter ? sentSeq : undefined
  }

  /** Notes the number under which a text leaves. */
  function noteNumber(rowId: string, seq: number): void {
    const conversation = state.conversations.find((each) => rowOf(each, rowId))
    resends.noteNumber(rowId, seq, counterOf(conversation))
  }

  /** Fails at once while the account sends nothing. */
  const resend = (convId: string, rowId: string, queued?: number): Promise<void> =>
    work.run(() => resends.resend(convId, rowId, numberFor(convId, rowId, queued)))

  /**
   * A full disk may have taken a text into the queue, and not its row: it has then left, and nobody
   * would see it here. What was deleted has no row either, nor has what stands under its number.
   */
  async function restoreRow({ convId, id, payload, sentSeq, createdAt: ts }: OutboxItem) {
    const conversation = conversationOf(state, convId)
    if (rowOf(conversation, id) || (await isStored(convId, id))) return
    const { text } = payload
    const sentId = sentSeq === undefined ? id : `${counterOf(conversation)}:${sentSeq}`
    if (await messages.wasDeleted({ id: sentId, text })) return
    const ids = [sentId, suffixedRowId({ id: sentId, text })]
    const loaded = ids.flatMap((each) => rowOf(conversation, each) ?? [])
    const rows = [...loaded, ...(await messages.findStoredRows(convId, ids))]
    if (rows.some(({ fromMe }) => fromMe)) return

    const seq = Number(id.split('-').at(-1)) || 0
    const order = { l: ts, c: 0, dev: LOCAL_SYSTEM_DEV, seq }
    const row: ChatMessage = { id, fromMe: true, text, ts, status: 'sending', order }
    state.replace(convId, (latest) => withRow(latest, row))
    ports.writeMessage(convId, row)
  }

  async function resendDue(item: OutboxItem): Promise<void> {
    const { convId, id: rowId, sentSeq } = item
    try {
      await restoreRow(item)
      if (await loadUpTo(convId, rowId)) await resend(convId, rowId, sentSeq)
      else await outbox.fail(convId, rowId, 'ERR_MESSAGES_LOAD')
    } catch (error) {
      await outbox.fail(convId, rowId, failureReason(error))
    }
  }

  const queue = createOutbox({
    serverTimeNow: state.serverTimeNow,
    connected: ports.isConnected,
    store: {
      current: messages.persistable,
      enqueue: outboxRows.enqueueOutbox,
      remove: outboxRows.removeOutbox,
      rememberSeq: outboxRows.rememberOutboxSeq,
      holdInfo: outboxRows.outboxHoldInfoOf,
      hold: outboxRows.holdOutbox,
      bump: outboxRows.bumpOutbox,
      due: outboxRows.dueOutbox,
      before: outboxRows.outboxRowBefore,
      markConversationDue: outboxRows.markConvOutboxDue,
      ids: outboxRows.outboxIds,
    },
    messages: {
      conversations: () => state.snapshot(),
      conversationIdForGroup,
      markFailed: (...failure) => resends.markSendFailed(...failure),
      // The timer of a retry was set by the attempt that failed, and would pass for a part of it.
      resend: (text) => work.outside(() => resendDue(text)),
    },
    media,
  })

  const outbox: TextOutbox = {
    enqueue: (...text) => queue.enqueue(...text),
    turnOf: (...text) => queue.turnOf(...text),
    done: (...text) => queue.done(...text),
    /** The row first: a receipt finds it by its number even where the program ends right after. */
    async rememberSeq(rowId, seq) {
      noteNumber(rowId, seq)
      await queue.rememberSeq(rowId, seq)
    },
    /** An interrupted text is not tried again: the interruption marks it as failed. */
    async fail(...failure) {
      if (!work.interruptedSend()) await queue.fail(...failure)
    },
  }
  const resends = createMessageResends(state, { ...ports, outbox })

  return { queue, outbox, resends: { ...resends, resend, noteNumber, numberFor } }
}
