import type { AppCore } from '@quorl/app-core/api'
import { anchorClockOf, routeOf, rowOf } from '@quorl/app-core/domains/message'
import type { RelayService } from '@quorl/app-core/domains/message/chat/runtime'
import type { ErrorCode } from '@quorl/app-core/lib'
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

    async reconcile(conversationId, ids, leave) {
      const conversation = messages.getConversation(conversationId)
      if (conversation) await reconcileReactions(routeOf(conversation), ids, leave)
    },

    async edit(conversationId, messageId, text) {
      const conversation = messages.getConversation(conversationId)
      const row = rowOf(conversation, messageId)
      if (!conversation || !row?.fromMe) throw new DesktopSessionError('ERR_FORBIDDEN')
      const send = orFail(senders.edit, 'ERR_OFFLINE')
      const editedAt = serverTimeNow()
      await send(routeOf(conversation), messageId, text, anchorClockOf(conversation, row))
      const did = messages.ownerDid() ?? undefined
      timeline.applyIncomingEdit(conversationId, messageId, text, editedAt, { did })
    },

    async react(conversationId, messageId, emoji, selected) {
      const conversation = orFail(messages.getConversation(conversationId), 'ERR_FORBIDDEN')
      const send = orFail(senders.reaction, 'ERR_OFFLINE')
      const change = selected ? 'add' : 'remove'
      await send(routeOf(conversation), messageId, emoji, change)
      timeline.applyReactionLocal(conversationId, messageId, 'me', emoji, change)
    },
  }
}
