import { coreLog, type MessageOrder, messageOf } from '../../../lib/index.ts'
import type { MessageDeps } from '../chat/dependencies.ts'
import { parseReaction } from '../frames/index.ts'
import {
  ambiguousPrivacyAnchor,
  type ChatMessage,
  type Conversation,
  conversationOf,
  conversationWith,
  type MessageState,
  rowOf,
  suffixedRowId,
  watermarkAfterIncoming,
  withRow,
  withUnread,
} from '../timeline/index.ts'
import { createReactions, type ReactionPorts } from './reactions.ts'

export interface ArrivedMessage {
  /** The sending device in hex, a colon and the message's number. */
  readonly id: string
  readonly text: string
  readonly ts: number
  readonly order: MessageOrder
}

interface PeerMessage extends ArrivedMessage {
  /** What pushes call the message. */
  readonly ref?: string
}

interface IncomingNotice {
  readonly peerDid: string
  readonly ref: string
  readonly text: string
}

export interface IncomingPorts extends ReactionPorts, Pick<MessageDeps, 'chatDiag'> {
  allowsIncoming(peerDid: string): boolean
  /** Makes it when there is none. */
  ensureConversation(peerDid: string, writtenAt: number): string
  reviveConversation(convId: string): void
  isForeground(): boolean
  /** `again` has come before, and its writer does not know what has become of it. */
  sendReadReceipt(conversation: Conversation, again?: ChatMessage): void
  notifyIncoming(notice: IncomingNotice): unknown
}

type CommitKind = '1v1' | 'self-sync' | 'group' | 'group-self'
type CommitResult = 'accepted' | 'rejected' | 'seen'

function traceCommit(
  kind: CommitKind,
  conversationKey: string,
  { id, ts, order }: Omit<ArrivedMessage, 'text'>,
  result: CommitResult,
): void {
  const conv = conversationKey.replace(/^did:vq:/, '').slice(0, 8)
  const { l: ol, c: oc, dev: od, seq: os } = order
  coreLog().trace('rx.commit', { id, kind, conv, ts, ol, oc, od, os, res: result })
}

/** An opened message takes the place of its placeholder. */
export function withArrived(
  conversation: Conversation,
  row: ChatMessage,
  active: boolean,
): Conversation {
  const { messages, lastReadTs = 0 } = conversation
  if (rowOf(conversation, row.id)) {
    const opened = messages.map((other) => (other.id === row.id ? row : other))
    return withUnread({ ...conversation, messages: opened })
  }
  const watermark = row.fromMe ? lastReadTs : watermarkAfterIncoming(lastReadTs, row.ts, active)
  return withUnread({ ...withRow(conversation, row), lastReadTs: watermark })
}

export type IncomingMessages = ReturnType<typeof createIncomingMessages>

/** Where opened one-to-one messages become rows. A message that comes again changes nothing. */
export function createIncomingMessages(state: MessageState, ports: IncomingPorts) {
  const { writeMessage, chatDiag, ensureConversation } = ports
  const applyReactionLocal = createReactions(state, ports)

  /** Earlier builds put their reactions into texts. Without an emoji, all of them are taken back. */
  function applyReactionIn(
    text: string,
    find: () => Conversation | undefined,
    reactorId: string,
  ): boolean {
    const reaction = parseReaction(text)
    if (!reaction) return false
    const { t: targetId, e: emoji } = reaction
    const conversation = find()
    if (conversation && ambiguousPrivacyAnchor(conversation, targetId)) return true
    if (conversation && emoji) {
      applyReactionLocal(conversation.id, targetId, reactorId, emoji, 'add')
    } else if (conversation) {
      const earlier = rowOf(conversation, targetId)?.reactions?.[reactorId] ?? []
      for (const each of earlier) {
        applyReactionLocal(conversation.id, targetId, reactorId, each, 'remove')
      }
    }
    return true
  }

  /** Nothing where the message is shown already. */
  function newRow(convId: string, row: ChatMessage): ChatMessage | undefined {
    const conversation = conversationOf(state, convId)
    const holder = rowOf(conversation, row.id)
    if (!holder || holder.undecryptable) return row
    if (holder.fromMe === row.fromMe) return
    // Device ids can be claimed by anybody: what the other side wrote is another message.
    const renamed = { ...row, id: suffixedRowId(row) }
    return rowOf(conversation, renamed.id) ? undefined : renamed
  }

  function show(convId: string, row: ChatMessage): void {
    const active = convId === state.activeConversationId
    state.replace(convId, (conversation) => withArrived(conversation, row, active))
    writeMessage(convId, row)
    state.persistConversation(convId)
  }

  async function notify(notice: IncomingNotice): Promise<void> {
    try {
      await ports.notifyIncoming(notice)
    } catch (error) {
      console.warn('[chats] 非前台通知失败(忽略):', messageOf(error))
    }
  }

  function noteArrival(convId: string, id: string): void {
    const conversation = conversationOf(state, convId)
    const ctx = {
      id,
      conv: convId.slice(0, 8),
      convCount: state.conversations.length,
      msgCount: conversation?.messages.length ?? -1,
      had: rowOf(conversation, id) ? '解不开' : '无',
    }
    chatDiag('receive', 'info', '收到并入库', { ctx })
  }

  function accept(peerDid: string, { ref, ...message }: PeerMessage): void {
    const { text, ts } = message
    if (applyReactionIn(text, () => conversationWith(state, peerDid), peerDid)) return
    const convId = ensureConversation(peerDid, ts)
    ports.reviveConversation(convId)
    const row = newRow(convId, { ...message, fromMe: false })
    if (!row) {
      const known = conversationOf(state, convId)
      const holder = rowOf(known, message.id)
      if (known && holder && !holder.fromMe) ports.sendReadReceipt(known, holder)
      return
    }
    if (ref) {
      noteArrival(convId, row.id)
      void notify({ peerDid, ref, text })
    }
    show(convId, row)
    const conversation = conversationOf(state, convId)
    if (conversation && convId === state.activeConversationId && ports.isForeground()) {
      ports.sendReadReceipt(conversation)
    }
  }

  return {
    applyReactionLocal,
    applyReactionIn,
    traceCommit,

    /** A refused message is never confirmed to its sender. */
    appendIncomingMessage(peerDid: string, message: PeerMessage): 'accepted' | 'rejected' {
      const result = ports.allowsIncoming(peerDid) ? 'accepted' : 'rejected'
      if (result === 'accepted') {
        accept(peerDid, message)
      } else {
        const { id, ref = '' } = message
        const ctx = { peer: peerDid.slice(-8), id, ref: ref.slice(0, 12) }
        chatDiag('receive', 'warn', '策略拒收,消息不上屏', { ctx })
      }
      traceCommit('1v1', peerDid, message, result)
      return result
    },

    /** What another device of this account wrote. It does not bring a deleted conversation back. */
    appendSyncedSent(
      peerDid: string,
      { seq: sentSeq, ...message }: ArrivedMessage & { readonly seq: number },
    ): void {
      traceCommit('self-sync', peerDid, message, 'seen')
      if (applyReactionIn(message.text, () => conversationWith(state, peerDid), 'me')) return
      const convId = ensureConversation(peerDid, message.ts)
      const sentDev = message.order.dev
      const row = newRow(convId, { ...message, fromMe: true, status: 'sent', sentSeq, sentDev })
      if (row) show(convId, row)
    },

    /** Holds the place of a message until it can be opened. */
    appendUndecryptable(
      peerDid: string,
      { id, ts, order }: Pick<ArrivedMessage, 'id' | 'ts'> & Partial<ArrivedMessage>,
    ): void {
      if (!ports.allowsIncoming(peerDid)) return
      const convId = ensureConversation(peerDid, ts)
      ports.reviveConversation(convId)
      if (rowOf(conversationOf(state, convId), id)) return
      show(convId, { id, fromMe: false, text: '', ts, order, undecryptable: true })
    },
  }
}
