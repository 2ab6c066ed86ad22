import type { ChatMessage, RowSelection } from '@quorl/app-core/domains/message'
import { type MessageOrder, placeOf } from '@quorl/app-core/lib'
import type { DesktopDatabase } from '../database/index.ts'
import { HAS_NONCE, NONCE, ORDER_KEY } from '../migrations/index.ts'
import { type MessageRow, MSG_COLS, rowToMessage } from './message-row.ts'

const PAGE = 30

const ORDER_KEY_DESC = ORDER_KEY.map((part) => `${part} DESC`).join(', ')
const OF_CONVERSATION = `SELECT ${MSG_COLS} FROM message WHERE conv_id = ?`
/** One row more than a page tells whether there are more. */
const NEWEST_FIRST = `ORDER BY ${ORDER_KEY_DESC} LIMIT ${PAGE + 1}`

const NEWEST = `${OF_CONVERSATION} ${NEWEST_FIRST}`

// The first comparison says nothing new, but only a single value leads into the index.
const OLDER = `${OF_CONVERSATION}
  AND coalesce(order_l, ts) <= ? AND (${ORDER_KEY}) < (?, ?, ?, ?) ${NEWEST_FIRST}`

const AT_PLACE = `${OF_CONVERSATION} AND (${ORDER_KEY}) = (?, ?, ?, ?) ORDER BY rowid`

const RECEIVED_SINCE = `${OF_CONVERSATION} AND ts > ? AND from_me = 0`

const AWAITING_RECEIPT = `${OF_CONVERSATION} AND from_me = 1
  AND sent_dev IN (SELECT value FROM json_each(?)) AND status IN (SELECT value FROM json_each(?))`

/**
 * By id or nonce. A message whose id another origin's message holds stands under it with a suffix in
 * hex. The plus keeps the database from looking through the whole conversation for each id.
 */
const UNDER_IDS = `
  WITH wanted AS (SELECT value AS id FROM json_each(?))
  SELECT ${MSG_COLS} FROM wanted CROSS JOIN message ON message.id = wanted.id
  WHERE +conv_id = ?
  UNION ALL
  SELECT ${MSG_COLS} FROM wanted
  CROSS JOIN message ON message.id > wanted.id || '~' AND message.id < wanted.id || '~g'
  WHERE +conv_id = ?
  UNION ALL
  SELECT ${MSG_COLS} FROM wanted CROSS JOIN message ON ${NONCE} = wanted.id
  WHERE ${HAS_NONCE} AND +conv_id = ?`

export interface MessagePage {
  /** The oldest first. */
  messages: ChatMessage[]
  hasMore: boolean
}

/** Where the page before this message begins. */
export const cursorOf = placeOf

const valuesOf = ({ l, c, dev, seq }: MessageOrder) => [l, c, dev, seq]

/**
 * The next page begins below the place of this one's oldest message, so a page never ends among
 * messages that share a place: the rest of them would be in no page at all. Local rows of one
 * millisecond share one, and so does a message whose sender has copied the place of another.
 */
async function pageOf(db: DesktopDatabase, convId: string, rows: MessageRow[]) {
  const messages = rows.reverse().map(rowToMessage)
  if (messages.length <= PAGE) return { messages, hasMore: false }

  const place = valuesOf(cursorOf(messages[0]))
  const isElsewhere = (message: ChatMessage) =>
    valuesOf(cursorOf(message)).some((value, index) => value !== place[index])
  if (isElsewhere(messages[1])) return { messages: messages.slice(1), hasMore: true }

  const sharing = await db.getAllAsync<MessageRow>(AT_PLACE, convId, ...place)
  return { messages: sharing.map(rowToMessage).concat(messages.filter(isElsewhere)), hasMore: true }
}

export const newestPage = async (db: DesktopDatabase, convId: string): Promise<MessagePage> =>
  pageOf(db, convId, await db.getAllAsync<MessageRow>(NEWEST, convId))

export const pageBefore = async (
  db: DesktopDatabase,
  convId: string,
  cursor: MessageOrder,
): Promise<MessagePage> =>
  pageOf(db, convId, await db.getAllAsync<MessageRow>(OLDER, convId, cursor.l, ...valuesOf(cursor)))

/** In no order. */
export const allMessages = async (db: DesktopDatabase, convId: string): Promise<ChatMessage[]> =>
  (await db.getAllAsync<MessageRow>(OF_CONVERSATION, convId)).map(rowToMessage)

/** What others wrote after the watermark and is not in the page. */
export async function unreadBeside(
  db: DesktopDatabase,
  convId: string,
  { messages }: MessagePage,
  watermark: number,
): Promise<ChatMessage[]> {
  const loaded = new Set(messages.map(({ id }) => id))
  const rows = await db.getAllAsync<MessageRow>(RECEIVED_SINCE, convId, watermark)
  return rows.filter(({ id }) => !loaded.has(id)).map(rowToMessage)
}

export async function selectedMessages(
  db: DesktopDatabase,
  convId: string,
  which: RowSelection,
): Promise<ChatMessage[]> {
  const [sql, ...values] =
    'id' in which
      ? [`${OF_CONVERSATION} AND id = ?`, which.id]
      : [AWAITING_RECEIPT, JSON.stringify(which.sentBy), JSON.stringify(which.statuses)]
  const rows = await db.getAllAsync<MessageRow>(sql, convId, ...values)
  return rows.map(rowToMessage)
}

export async function messagesUnder(
  db: DesktopDatabase,
  convId: string,
  ids: readonly string[],
): Promise<ChatMessage[]> {
  const rows = await db.getAllAsync<MessageRow>(
    UNDER_IDS,
    JSON.stringify(ids),
    convId,
    convId,
    convId,
  )
  return rows.map(rowToMessage)
}
