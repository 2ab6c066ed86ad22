import {
  type ChatMessage,
  changeRow,
  type MessageState,
  type MessageStorage,
} from '../timeline/index.ts'

export type ReactionChange = 'add' | 'remove'

export interface ReactionPorts extends Pick<MessageStorage, 'changeStoredRows'> {
  writeMessage(convId: string, row: ChatMessage): void
}

export type ApplyReaction = ReturnType<typeof createReactions>

function withReaction(
  row: ChatMessage,
  reactorId: string,
  emoji: string,
  change: ReactionChange,
): ChatMessage {
  const emojis = new Set(row.reactions?.[reactorId])
  if (emojis.has(emoji) === (change === 'add')) return row
  if (change === 'add') emojis.add(emoji)
  else emojis.delete(emoji)
  const { [reactorId]: _, ...others } = row.reactions ?? {}
  const reactions = emojis.size > 0 ? { ...others, [reactorId]: [...emojis] } : others
  return { ...row, reactions: Object.keys(reactions).length > 0 ? reactions : undefined }
}

/** The reactor is 'me' for this account on any of its devices. */
export const createReactions =
  (state: MessageState, ports: ReactionPorts) =>
  (
    convId: string,
    targetId: string,
    reactorId: string,
    emoji: string,
    change: ReactionChange,
  ): void => {
    if (!reactorId || !emoji) return
    const react = (before: ChatMessage) => withReaction(before, reactorId, emoji, change)
    const row = changeRow(state, convId, targetId, react)
    if (row) ports.writeMessage(convId, row)
    else ports.changeStoredRows(convId, { id: targetId }, react)
  }
