/*
 * Sets or takes back the user's reactions, one request at a time for each pair of message and
 * emoji, and asks once, as the thread opens, for the reactions of the loaded messages to be
 * reconciled.
 */
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CommandOf, CreateThreadFeature } from './thread-feature.ts'

/** Sends reactions, and fetches those that came while nobody looked. */
export const createReactions: CreateThreadFeature = (thread) => {
  const { data, scope, getMessage, actions, maySend } = thread
  const sending = new Set<string>()
  const leave = { cancelled: false }

  function react(command: CommandOf['set-reaction']): Promise<void> | undefined {
    const { messageId, emoji, selected } = command
    maySend()
    const { id, reactions } = getMessage(messageId, 'react')
    // Keyed by the row's id, so two names of one message share a key. Another emoji on the same
    // message isn't held up.
    const key = JSON.stringify([id, emoji])
    if (sending.has(key)) throw new DesktopSessionError('ERR_BUSY')
    const { react: send } = actions()
    const isSelected = reactions?.me?.includes(emoji) ?? false
    if (isSelected === selected) return
    sending.add(key)
    return send(scope.conversationId, id, emoji, selected).finally(() => sending.delete(key))
  }

  const { conversation } = thread.readConversation()
  const ids = conversation.messages.map(({ id }) => id)
  // Runs without being awaited: a failure is only logged, and the thread opens regardless.
  data.actions
    ?.reconcile(conversation.id, ids, leave)
    .catch(() => console.warn('[desktop-chat] reconcile_failed', { code: 'ERR_REACTIONS_LOAD' }))

  return {
    commands: { 'set-reaction': react },
    close() {
      leave.cancelled = true
    },
  }
}
