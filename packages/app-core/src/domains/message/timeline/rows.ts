import {
  cmpMessage,
  didKey,
  type HlcValue,
  hlcCompare,
  insertSorted,
  LOCAL_SYSTEM_DEV,
  type MessageOrder,
  placeOf,
} from '../../../lib/index.ts'
import type { ChatMessage, Conversation } from './message.ts'
import type { MessageState } from './message-state.ts'
import { countsAsUnread, unreadCountOf } from './unread.ts'

export const conversationOf = (state: MessageState, convId: string): Conversation | undefined =>
  state.find(convId)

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

type Index = Map<string, ChatMessage>

/** By id and by nonce. Each message of a long catch-up asks whether it is there already. */
const indexes = new WeakMap<Rows, Index>()

function addTo(index: Index, row: ChatMessage): Index {
  if (row.nonce) index.set(row.nonce, row)
  return index.set(row.id, row)
}

function indexOf(rows: Rows): Index {
  const index = indexes.get(rows) ?? rows.reduce<Index>(addTo, new Map())
  indexes.set(rows, index)
  return index
}

export const rowOf = (
  conversation: Conversation | undefined,
  idOrNonce: string,
): ChatMessage | undefined => conversation && indexOf(conversation.messages).get(idOrNonce)

/** How many of the rows are unread, above which watermark. It is asked for after each message, too. */
const unreadCounts = new WeakMap<Rows, { readonly watermark: number; readonly count: number }>()

function unreadIn(rows: Rows, watermark: number): number {
  const known = unreadCounts.get(rows)
  if (known?.watermark === watermark) return known.count
  const count = unreadCountOf(rows, watermark)
  unreadCounts.set(rows, { watermark, count })
  return count
}

function append(rows: Rows, row: ChatMessage): Rows {
  const index = indexOf(rows)
  // A long catch-up does this for each message: of all ways to copy, this one takes the least.
  const longer = rows.concat([row])
  indexes.delete(rows)
  indexes.set(longer, addTo(index, row))
  const unread = unreadCounts.get(rows)
  if (unread) {
    const { watermark, count } = unread
    unreadCounts.set(longer, { watermark, count: count + unreadCountOf([row], watermark) })
  }
  return longer
}

/** All that looking at the conversation makes read. */
export const rowsToRead = ({ messages, unreadAbove }: Conversation): Rows =>
  unreadAbove ? [...unreadAbove, ...messages] : messages

export const withUnread = (conversation: Conversation): Conversation => {
  const { messages, unreadAbove, lastReadTs = 0 } = conversation
  // After a long absence there are thousands above, too.
  const above = unreadAbove ? unreadIn(unreadAbove, lastReadTs) : 0
  const unread = unreadIn(messages, lastReadTs) + above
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

export function dropRows(state: MessageState, convId: string, rowIds: ReadonlySet<string>): void {
  state.replace(convId, (conversation) =>
    withUnread({
      ...conversation,
      messages: conversation.messages.filter(({ id }) => !rowIds.has(id)),
    }),
  )
}

export const dropRow = (state: MessageState, convId: string, rowId: string): void =>
  dropRows(state, convId, new Set([rowId]))

/** At its place, wherever that is. */
export function withOwnRow(conversation: Conversation, row: ChatMessage): Conversation {
  const { messages } = conversation
  const last = messages.at(-1)
  const isLast = last === undefined || cmpMessage(last, row) <= 0
  return { ...conversation, messages: isLast ? append(messages, row) : insertSorted(messages, row) }
}

/** Whether a row belongs to an older page, which is not loaded. */
export const isAbove = ({ messages, hasMore }: Conversation, row: ChatMessage): boolean =>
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

/** `arrived`: what was stored while the page was on its way, and may not be in it. */
export function withOlderPage(
  conversation: Conversation,
  page: { readonly messages: Rows; readonly hasMore: boolean },
  arrived: Rows = [],
): Conversation {
  const older = page.messages.filter(({ id }) => !rowOf(conversation, id))
  const messages = [...older, ...conversation.messages]
  const paged = { ...conversation, messages, hasMore: page.hasMore }
  const unreadAbove = conversation.unreadAbove?.filter(
    (row) => isAbove(paged, row) && !rowOf(paged, row.id),
  )
  // No later page would bring these.
  const missed = [...(conversation.unreadAbove ?? []), ...arrived].filter(
    (row) => !isAbove(paged, row),
  )
  return missed.reduce<Conversation>(
    (whole, row) => (rowOf(whole, row.id) ? whole : withOwnRow(whole, row)),
    { ...paged, unreadAbove },
  )
}

/** The place of a local row at this reading of the clock, but in any case below the other row. */
function orderBelow(above: ChatMessage | undefined, { l, c }: HlcValue, seq: number): MessageOrder {
  const order = { l, c, dev: LOCAL_SYSTEM_DEV, seq }
  const taken = above && placeOf(above)
  if (!taken || hlcCompare(taken, order) < 0) return order
  // The sequence begins anew with each run of the program.
  const isOfEarlierRun = taken.dev === LOCAL_SYSTEM_DEV && taken.seq >= seq
  return { ...order, l: taken.l, c: isOfEarlierRun ? taken.c + 1 : taken.c }
}

/** Stands below all that is shown, even where another device's clock runs ahead. */
export const orderOfNewRow = (
  { messages }: Conversation,
  now: number,
  sequence: number,
): MessageOrder => orderBelow(messages.at(-1), { l: now, c: 0 }, sequence)

/**
 * An answer is only sure to come after the clock that the message left with. Where the time was
 * corrected backwards since the row was written, this gives it an earlier order, between the same
 * neighbours; otherwise nothing.
 */
export function orderOfLeavingRow(
  { messages, hasMore }: Conversation,
  rowId: string,
  leftAt: HlcValue,
): MessageOrder | undefined {
  const index = messages.findLastIndex(({ id }) => id === rowId)
  const written = messages[index]?.order
  // The next page begins at the uppermost row: what that row passed would be in no page.
  if (!written || (index === 0 && hasMore)) return
  const order = orderBelow(messages[index - 1], leftAt, written.seq)
  return hlcCompare(order, written) < 0 ? order : undefined
}
