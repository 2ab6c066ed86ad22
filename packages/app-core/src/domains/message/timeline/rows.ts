import {
  cmpMessage,
  didKey,
  insertSorted,
  LOCAL_DEV,
  type MessageOrder,
} from '../../../lib/index.ts'
import type { ChatMessage, Conversation } from './message.ts'
import type { MessageState } from './message-state.ts'
import { countsAsUnread, unreadCountOf } from './unread.ts'

export const conversationOf = (state: MessageState, convId: string): Conversation | undefined =>
  state.conversations.find(({ id }) => id === convId)

/** DIDs are written in more than one way, but nearly always in the same one. */
export const conversationWith = (state: MessageState, peerDid: string): Conversation | undefined =>
  state.conversations.find(({ did }) => did === peerDid) ??
  state.conversations.find(({ did }) => did !== '' && didKey(did) === didKey(peerDid))

export const conversationOfGroup = (
  state: MessageState,
  groupId: string,
): Conversation | undefined =>
  state.conversations.find((conversation) => conversation.groupId === groupId)

type Rows = readonly ChatMessage[]

/** By id. Each message of a long catch-up asks whether it is there already. */
const indexes = new WeakMap<Rows, Map<string, ChatMessage>>()

function indexOf(rows: Rows): Map<string, ChatMessage> {
  const index = indexes.get(rows) ?? new Map(rows.map((row) => [row.id, row]))
  indexes.set(rows, index)
  return index
}

export const rowOf = (
  conversation: Conversation | undefined,
  rowId: string,
): ChatMessage | undefined => conversation && indexOf(conversation.messages).get(rowId)

function append(rows: Rows, row: ChatMessage): Rows {
  const index = indexOf(rows)
  const longer = [...rows, row]
  indexes.delete(rows)
  indexes.set(longer, index.set(row.id, row))
  return longer
}

/** All that looking at the conversation makes read. */
export const rowsToRead = ({ messages, unreadAbove }: Conversation): Rows =>
  unreadAbove ? [...unreadAbove, ...messages] : messages

export const withUnread = (conversation: Conversation): Conversation => {
  const { messages, unreadAbove = [], lastReadTs = 0 } = conversation
  const unread = unreadCountOf(messages, lastReadTs) + unreadCountOf(unreadAbove, lastReadTs)
  return unread === conversation.unread ? conversation : { ...conversation, unread }
}

/** Gives the new row, or nothing where there is none to change. */
export function changeRow(
  state: MessageState,
  convId: string,
  rowId: string,
  change: (row: ChatMessage) => ChatMessage,
): ChatMessage | undefined {
  const row = rowOf(conversationOf(state, convId), rowId)
  if (!row) return
  const changed = change(row)
  state.replace(convId, (conversation) => ({
    ...conversation,
    messages: conversation.messages.map((other) => (other === row ? changed : other)),
  }))
  return changed
}

export function dropRow(state: MessageState, convId: string, rowId: string): void {
  state.replace(convId, (conversation) =>
    withUnread({
      ...conversation,
      messages: conversation.messages.filter(({ id }) => id !== rowId),
    }),
  )
}

/** At its place, wherever that is. */
export function withOwnRow(conversation: Conversation, row: ChatMessage): Conversation {
  const { messages } = conversation
  const last = messages.at(-1)
  const isLast = last === undefined || cmpMessage(last, row) <= 0
  return { ...conversation, messages: isLast ? append(messages, row) : insertSorted(messages, row) }
}

const isAbove = ({ messages, hasMore }: Conversation, row: ChatMessage): boolean =>
  hasMore === true && messages.length > 0 && cmpMessage(row, messages[0]) < 0

/**
 * An old row comes with its page when the user gets there: alone above the loaded ones, it would
 * hide whatever is stored in between.
 */
export function withRow(conversation: Conversation, row: ChatMessage): Conversation {
  const { unreadAbove = [], lastReadTs = 0 } = conversation
  if (!isAbove(conversation, row)) return withOwnRow(conversation, row)
  if (!countsAsUnread(row) || row.ts <= lastReadTs) return conversation
  return { ...conversation, unreadAbove: [...unreadAbove.filter(({ id }) => id !== row.id), row] }
}

export function withOlderPage(
  conversation: Conversation,
  page: { readonly messages: Rows; readonly hasMore: boolean },
): Conversation {
  const older = page.messages.filter(({ id }) => !rowOf(conversation, id))
  const messages = [...older, ...conversation.messages]
  const paged = { ...conversation, messages, hasMore: page.hasMore }
  if (!conversation.unreadAbove) return paged
  const unloaded = conversation.unreadAbove.filter(({ id }) => !rowOf(paged, id))
  const unreadAbove = unloaded.filter((row) => isAbove(paged, row))
  // These came after the page was read, and no later page would bring them.
  const missed = unloaded.filter((row) => !isAbove(paged, row))
  return missed.reduce(withOwnRow, { ...paged, unreadAbove })
}

/** Stands below all that is shown, even where another device's clock runs ahead. */
export function orderOfNewRow(
  conversation: Conversation,
  now: number,
  sequence: number,
): MessageOrder {
  const last = conversation.messages.at(-1)?.order
  const order = { l: now, c: 0, dev: LOCAL_DEV, seq: sequence }
  if (!last || last.l < now) return order
  // The sequence begins anew with each run of the program.
  const isOfEarlierRun = last.dev === LOCAL_DEV && last.seq >= sequence
  return { ...order, l: last.l, c: isOfEarlierRun ? last.c + 1 : last.c }
}
