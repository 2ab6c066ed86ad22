import {
  type ChatMessage,
  changeRow,
  conversationOf,
  type MessageState,
  rowOf,
} from '../timeline/index.ts'

export type ReactionChange = 'add' | 'remove'

export type ApplyReaction = ReturnType<typeof createReactions>

function withReaction(
  row: ChatMessage,
  reactorId: string,
  emoji: string,
  change: ReactionChange,
): ChatMessage {
  const emojis = new Set(row.reactions?.[reactorId])
  if (change === 'add') emojis.add(emoji)
  else emojis.delete(emoji)
  const { [reactorId]: _, ...others } = row.reactions ?? {}
  const reactions = emojis.size > 0 ? { ...others, [reactorId]: [...emojis] } : others
  return { ...row, reactions: Object.keys(reactions).length > 0 ? reactions : undefined }
}

/** The reactor is 'me' for this account on any of its devices. */
export const createReactions =
  (state: MessageState, writeMessage: (convId: string, row: ChatMessage) => void) =>
  (
    convId: string,
    targetId: string,
    reactorId: string,
    emoji: string,
    change: ReactionChange,
  ): void => {
    if (!reactorId || !emoji || !rowOf(conversationOf(state, convId), targetId)) return
    const row = changeRow(state, convId, targetId, (before) =>
      withReaction(before, reactorId, emoji, change),
    )
    if (row) writeMessage(convId, row)
  }
