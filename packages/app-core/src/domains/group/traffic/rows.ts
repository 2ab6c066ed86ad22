import type {
  ArrivedMessage,
  IncomingMessages,
  IncomingPorts,
  MessageResends,
} from '../../message/flows/index.ts'
import { withArrived } from '../../message/flows/index.ts'
import {
  anchorOfRowId,
  type ChatMessage,
  type Conversation,
  changeRow,
  conversationOf,
  conversationOfGroup,
  dropRow,
  type MessageState,
  orderOfNewRow,
  privacyMessageRowId,
  rowOf,
  suffixedRowId,
  withOwnRow,
} from '../../message/timeline/index.ts'
import type { MeetingRecord } from './text-frames.ts'

/** What a group's message becomes a row from. */
export interface ArrivedGroupMessage extends ArrivedMessage {
  /** Of this account, on any of its devices. */
  readonly fromMe?: boolean
  readonly senderDid?: string
  readonly senderSignPub?: string
  readonly pseudonym?: string
  /** Where nothing else tells that the message has come before, under another number. */
  readonly nonce?: string
  /** A notice: the text is that of its frame. */
  readonly system?: true
  readonly meeting?: MeetingRecord
}

export interface GroupRowPorts
  extends Pick<IncomingMessages, 'traceCommit' | 'applyReactionIn'>,
    Pick<MessageResends, 'confirmReturned'>,
    Pick<
      IncomingPorts,
      'writeMessage' | 'reviveConversation' | 'isForeground' | 'sendReadReceipt'
    > {
  deleteMessage(rowId: string): void
  addGroupConversation(
    groupId: string,
    name: string,
    kind: 'group' | 'privacy',
    writtenAt?: number,
  ): string
}

/** What the database has under an id or a nonce, of rows that are not loaded. */
export type StoredRow = (idOrNonce: string) => ChatMessage | undefined

/** Whether both came from the same author, as far as a group can tell. */
const sharesAuthor = (a: ChatMessage, b: ChatMessage): boolean =>
  a.fromMe === b.fromMe &&
  a.senderDid === b.senderDid &&
  Boolean(a.system || a.meeting) === Boolean(b.system || b.meeting)

function rowFrom(message: ArrivedGroupMessage): ChatMessage {
  const { id, text, ts, order, fromMe = false, nonce, meeting, system } = message
  if (meeting) return { id, fromMe: false, text, ts, order, meeting }
  if (system) return { id, fromMe: false, text, ts, order, system }
  const { senderDid, senderSignPub, pseudonym } = message
  if (!fromMe) {
    return {
      id,
      fromMe,
      text,
      ts,
      order,
      ...(senderDid && { senderDid }),
      ...(senderSignPub && { senderSignPub }),
      ...(pseudonym && { pseudonym }),
      ...(nonce && { nonce }),
    }
  }
  // By these, receipts find it.
  const sent = { sentSeq: order.seq, sentDev: senderSignPub ?? order.dev }
  return { id, fromMe, text, ts, order, status: 'sent', ...sent, ...(nonce && { nonce }) }
}

export type GroupRows = ReturnType<typeof createIncomingGroupMessages>

/** Where groups' messages become rows. One that comes again changes nothing. */
export function createIncomingGroupMessages(state: MessageState, ports: GroupRowPorts) {
  /** The conversations in which the user is looking at something new. */
  const seen = new Set<string>()

  /** The id that the row has here, or nothing where it is here already. */
  function freeId(
    conversation: Conversation | undefined,
    row: ChatMessage,
    stored: StoredRow,
  ): string | undefined {
    const find = (id: string) => rowOf(conversation, id) ?? stored(id)
    const holder = find(row.id)
    if (!holder || holder.undecryptable) return row.id
    const id =
      conversation?.kind === 'privacy'
        ? privacyMessageRowId(row.id, row.text, holder)
        : sharesAuthor(holder, row)
          ? row.id
          : suffixedRowId(row) // Anybody can claim a device id, and with it the id of a message.
    const other = id === row.id ? holder : find(id)
    return !other || other.undecryptable ? id : undefined
  }

  /**
   * False where it has come before under another number, which others can change. The relay took the
   * author's own message first, so one that stands here from later goes.
   */
  function isOriginal(convId: string, row: ChatMessage, stored: StoredRow): boolean {
    const known =
      row.nonce && (rowOf(conversationOf(state, convId), row.nonce) ?? stored(row.nonce))
    if (!known || anchorOfRowId(known.id) === anchorOfRowId(row.id)) return true
    if (known.ts <= row.ts) return false
    dropRow(state, convId, known.id)
    ports.deleteMessage(known.id)
    return true
  }

  /** An own text was shown before it was sealed. */
  function addNonce(convId: string, { id, nonce }: ChatMessage): void {
    const row = nonce && rowOf(conversationOf(state, convId), id)
    if (!row || row.nonce || !row.fromMe) return
    const named = changeRow(state, convId, id, (before) => ({ ...before, nonce }))
    if (named) ports.writeMessage(convId, named)
  }

  return {
    /** `name` is for a conversation that has to be made. */
    appendIncomingGroupMessage(
      groupId: string,
      message: ArrivedGroupMessage,
      name = '',
      stored: StoredRow = () => undefined,
    ): void {
      const { text, fromMe, senderSignPub, senderDid = '' } = message
      ports.traceCommit(fromMe ? 'group-self' : 'group', groupId, message, 'seen')
      const isNotice = Boolean(message.system || message.meeting)
      const reactor = fromMe ? 'me' : (senderSignPub ?? senderDid)
      const find = () => conversationOfGroup(state, groupId)
      if (!isNotice && ports.applyReactionIn(text, find, reactor)) return

      const kind = senderSignPub ? 'privacy' : 'group'
      const writtenAt = isNotice ? undefined : message.ts
      const convId = ports.addGroupConversation(groupId, name, kind, writtenAt)
      if (!isNotice) ports.reviveConversation(convId)
      const row = rowFrom(message)
      if (!isOriginal(convId, row, stored)) return
      const { sentSeq: seq, sentDev: deviceHex } = row
      if (seq !== undefined && deviceHex) ports.confirmReturned(convId, text, { seq, deviceHex })
      const id = freeId(conversationOf(state, convId), row, stored)
      if (!id) {
        addNonce(convId, row)
        return
      }
      const shown = { ...row, id }
      const active = convId === state.activeConversationId
      state.replace(convId, (conversation) => withArrived(conversation, shown, active))
      ports.writeMessage(convId, shown)
      state.persistConversation(convId)
      if (active && !fromMe && !message.system) seen.add(convId)
    },

    /** After each page or live message, so that a page is confirmed to its authors at once. */
    confirmSeenMessages(): void {
      for (const convId of seen) {
        const conversation = conversationOf(state, convId)
        const active = convId === state.activeConversationId
        if (conversation && active && ports.isForeground()) ports.sendReadReceipt(conversation)
      }
      seen.clear()
    },
  }
}

export interface SystemRecordPorts extends Pick<IncomingPorts, 'writeMessage'> {
  meetingRecordPreview(record: MeetingRecord): string
}

export type SystemRecords = ReturnType<typeof createSystemRecords>

/** Notices that only this device has. */
export function createSystemRecords(state: MessageState, ports: SystemRecordPorts) {
  function append(
    conversation: Conversation | undefined,
    text: string,
    kind: Pick<ChatMessage, 'system' | 'meeting'>,
  ): void {
    if (!conversation) return
    const ts = state.serverTimeNow()
    const id = state.nextLocalId('m')
    const order = orderOfNewRow(conversation, ts, state.idSequence)
    const row: ChatMessage = { id, fromMe: false, text, ts, order, ...kind }
    state.replace(conversation.id, (latest) => withOwnRow(latest, row))
    ports.writeMessage(conversation.id, row)
    state.persistConversation(conversation.id)
  }

  return {
    appendSystemMessage: (convId: string, text: string): void =>
      append(conversationOf(state, convId), text, { system: true }),

    appendMeetingRecord: (convId: string, meeting: MeetingRecord): void =>
      append(conversationOf(state, convId), ports.meetingRecordPreview(meeting), { meeting }),

    appendLocalGroupSystemMessage: (groupId: string, text: string): void =>
      append(conversationOfGroup(state, groupId), text, { system: true }),
  }
}
