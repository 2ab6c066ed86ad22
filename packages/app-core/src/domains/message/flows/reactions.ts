import { cmpMessage, type MessageOrder } from '../../../lib/index.ts'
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

const LATEST_MAX = 5_000

/**
 * A change that comes late has a lower number. Two devices with one signing key count on their own,
 * however, so its clock must say the same.
 */
function createLatestChanges() {
  const latest = new Map<string, MessageOrder>()

  /** False where the same device has changed the same reaction since. */
  return (reaction: readonly string[], order: MessageOrder): boolean => {
    const key = [...reaction, order.dev].join(' ')
    const last = latest.get(key)
    const isOlder =
      last && order.seq < last.seq && cmpMessage({ ts: 0, order }, { ts: 0, order: last }) < 0
    if (isOlder) return false
    latest.delete(key)
    latest.set(key, order)
    const [oldest] = latest.keys()
    if (latest.size > LATEST_MAX) latest.delete(oldest)
    return true
  }
}

/**
 * The reactor is 'me' for this account on any of its devices. What comes in a message has its order. In
 * a group, where anybody can send it again, it has the time at which it was made, and the last counts.
 */
export function createReactions(state: MessageState, ports: ReactionPorts) {
  const isLatest = createLatestChanges()

  return (
    convId: string,
    targetId: string,
    reactorId: string,
    emoji: string,
    change: ReactionChange,
    made?: MessageOrder | number,
  ): void => {
    if (!reactorId || !emoji) return
    if (typeof made === 'object' && !isLatest([convId, targetId, reactorId, emoji], made)) return
    const react = (before: ChatMessage): ChatMessage => {
      const row = withReaction(before, reactorId, emoji, change)
      if (typeof made !== 'number') return row
      const { reactionTimes } = before
      const key = `${emoji} ${reactorId}`
      if (made <= (reactionTimes?.[key] ?? 0)) return before
      return { ...row, reactionTimes: { ...reactionTimes, [key]: made } }
    }
    const row = changeRow(state, convId, targetId, react)
    if (row) ports.writeMessage(convId, row)
    else ports.changeStoredRows(convId, { id: targetId }, react)
  }
}
