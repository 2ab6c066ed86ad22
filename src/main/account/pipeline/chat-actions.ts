import type { AppCore } from '@quorl/app-core/api'
import { rowOf } from '@quorl/app-core/domains/message'
import type { RelayService } from '@quorl/app-core/domains/message/chat/runtime'
import { type ErrorCode, LOCAL_DEV } from '@quorl/app-core/lib'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { ChatActions } from '../data/index.ts'
import type { Senders, TextMessages } from './text-messages.ts'

function orFail<T>(value: T | null | undefined, code: ErrorCode): T {
  if (value) return value
  throw new DesktopSessionError(code)
}

/** An edit or a reaction shows here once it is on its way to the peer, and not if sending fails. */
export function createChatActions(
  { messages }: AppCore,
  senders: Readonly<Senders>,
  timeline: Pick<TextMessages, 'applyIncomingEdit' | 'applyReactionLocal' | 'sendMessage'>,
  { reconcileReactions }: Pick<RelayService, 'reconcileReactions'>,
  serverTimeNow: () => number,
): ChatActions {
  return {
    sendText: timeline.sendMessage,
    reconcile: (peerDid, ids, leave) => reconcileReactions({ peerDid }, ids, leave),

    async edit(conversationId, messageId, text) {
      const conversation = messages.getConversation(conversationId)
      const row = rowOf(conversation, messageId)
      if (!conversation || !row?.fromMe) throw new DesktopSessionError('ERR_FORBIDDEN')
      const send = orFail(senders.edit, 'ERR_OFFLINE')
      const { order } = row
      const anchor = order && order.dev !== LOCAL_DEV ? { l: order.l, c: order.c } : undefined
      const editedAt = serverTimeNow()
      await send({ peerDid: conversation.did }, messageId, text, anchor)
      const did = messages.ownerDid() ?? undefined
      timeline.applyIncomingEdit(conversationId, messageId, text, editedAt, { did })
    },

    async react(conversationId, messageId, emoji, selected) {
      const { did: peerDid } = orFail(messages.getConversation(conversationId), 'ERR_FORBIDDEN')
      const send = orFail(senders.reaction, 'ERR_OFFLINE')
      const change = selected ? 'add' : 'remove'
      await send({ peerDid }, messageId, emoji, change)
      timeline.applyReactionLocal(conversationId, messageId, 'me', emoji, change)
    },
  }
}
