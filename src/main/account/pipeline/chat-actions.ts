import type { AppCore } from '@quorl/app-core/api'
import {
  anchorClockOf,
  type Conversation,
  type Editor,
  type MessageStorage,
  routeOf,
  rowOf,
} from '@quorl/app-core/domains/message'
import type { RelayService } from '@quorl/app-core/domains/message/chat/runtime'
import { anchorFromLocalId, type ErrorCode } from '@quorl/app-core/lib'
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
  timeline: Pick<
    TextMessages,
    | 'applyIncomingEdit'
    | 'applyReactionLocal'
    | 'changeInTurn'
    | 'groupRules'
    | 'sendGroupMessage'
    | 'sendMessage'
    | 'sendWritten'
  > &
    Pick<MessageStorage, 'findStoredRows'>,
  { reconcileReactions }: Pick<RelayService, 'reconcileReactions'>,
  serverTimeNow: () => number,
): ChatActions {
  const { requireSend, signPub } = timeline.groupRules

  /** Where members are anonymous, only the key that has written a message can change it. */
  function editorOf({ kind, groupId = '' }: Conversation, messageId: string): Editor {
    if (kind !== 'privacy') return { did: messages.ownerDid() ?? undefined }
    const deviceHex = signPub(groupId)
    if (deviceHex && anchorFromLocalId(messageId)?.deviceHex === deviceHex) {
      return { deviceHex, privacy: true }
    }
    throw new DesktopSessionError('ERR_FORBIDDEN')
  }

  const sendWith =
    (sendToPeer: (conversationId: string, text: string) => void): ChatActions['sendText'] =>
    (conversationId, text) => {
      const groupId = messages.getConversation(conversationId)?.groupId
      if (!groupId) return sendToPeer(conversationId, text)
      requireSend(groupId)
      timeline.sendGroupMessage(conversationId, text)
    }

  return {
    sendText: sendWith(timeline.sendWritten),
    forwardText: sendWith(timeline.sendMessage),

    async reconcile(conversationId, ids, leave) {
      const conversation = messages.getConversation(conversationId)
      if (conversation) await reconcileReactions(routeOf(conversation), ids, leave)
    },

    async edit(conversationId, messageId, text) {
      const conversation = messages.getConversation(conversationId)
      const row =
        rowOf(conversation, messageId) ??
        (await timeline.findStoredRows(conversationId, [messageId]))[0]
      if (!conversation || !row?.fromMe) throw new DesktopSessionError('ERR_FORBIDDEN')
      const { groupId } = conversation
      if (groupId) requireSend(groupId)
      const editor = editorOf(conversation, messageId)
      const send = orFail(senders.edit, 'ERR_OFFLINE')
      await timeline.changeInTurn(messageId, async () => {
        const before = rowOf(messages.getConversation(conversationId), messageId) ?? row
        // What was written last counts, also where the clock was set back since the last edit.
        const editedAt = Math.max(serverTimeNow(), (before.editedAt ?? 0) + 1)
        await send(routeOf(conversation), messageId, text, anchorClockOf(conversation, row))
        timeline.applyIncomingEdit(conversationId, messageId, text, editedAt, editor)
      })
    },

    async react(conversationId, messageId, emoji, selected) {
      const conversation = orFail(messages.getConversation(conversationId), 'ERR_FORBIDDEN')
      if (conversation.groupId) requireSend(conversation.groupId)
      const send = orFail(senders.reaction, 'ERR_OFFLINE')
      const change = selected ? 'add' : 'remove'
      await send(routeOf(conversation), messageId, emoji, change)
      timeline.applyReactionLocal(conversationId, messageId, 'me', emoji, change)
    },
  }
}
