import type {
  ChatMessage,
  Conversation,
  MediaFrame,
  RowChange,
  RowSelection,
} from '@quorl/app-core/domains/message'
import type { MessageOrder } from '@quorl/app-core/lib'
import type { DbWrite, DesktopDatabase } from '../database/index.ts'
import { decodeBody, encodeBody } from '../migrations/index.ts'
import {
  allMessages,
  type MessagePage,
  messagesUnder,
  newestPage,
  pageBefore,
  selectedMessages,
  unreadBeside,
} from './message-pages.ts'
import { unpackPayload } from './message-payload.ts'
import { type MessageRow, MSG_COLS, rowToMessage } from './message-row.ts'
import { searchMessages } from './message-search.ts'
import { type MessageTexts, messageColumns } from './message-write.ts'
import { upsert } from './upsert.ts'

/**
 * Ids are made of a device id and a number, and a stranger can claim any device id. So a row stays
 * with the peer or group that it came from, and with its sender where both versions name one. Only a
 * placeholder and a call record may learn later whether they are the account's own.
 */
const SAME_ORIGIN = `
  (message.conv_id = excluded.conv_id OR EXISTS (
    SELECT 1 FROM conversation a JOIN conversation b
    ON a.peer_did = b.peer_did OR a.group_id = b.group_id
    WHERE a.id = message.conv_id AND b.id = excluded.conv_id
  )) AND (
    message.id GLOB 'call:*' OR (
      coalesce(message.sender = excluded.sender, true)
      AND (message.from_me = excluded.from_me OR message.undecryptable = 1)
    )
  )`

/** Stored where nothing has been read yet. Earlier builds, which knew no watermarks, have left 0. */
const NOTHING_READ = 1

const CONVERSATION = { table: 'conversation', key: ['id'], kept: ['muted', 'pinned'] }

const MESSAGE = {
  table: 'message',
  key: ['id'],
  kept: ['conv_id', 'key_epoch', 'server_seq', 'created_at'],
  where: SAME_ORIGIN,
}

/** Devices that were away tell of a call again: there is nothing more to take of it. */
const NOTE_DELETED_CALLS = `
  INSERT OR REPLACE INTO sync_cursor (scope, cursor, updated_at)
  SELECT id, 'deleted', ts FROM message WHERE id GLOB 'call:*'`

const NOTE_DELETED = `
  INSERT OR REPLACE INTO sync_cursor (scope, cursor, updated_at)
  SELECT value, 'deleted', 0 FROM json_each(?)`

export interface RecentFile {
  msgId: string
  /** The message's text, from which the file can be sent again. */
  payload: string
  name: string
  size: number
  mime: string
  ts: number
}

export interface CallRecord {
  convId: string
  peerDid: string | null
  message: ChatMessage
}

export interface ChatDaoPorts extends MessageTexts {
  dbWrite: DbWrite
  mediaFrameReady(frame: MediaFrame): boolean
  mediaItemSize(frame: MediaFrame): number
}

interface ConversationRow {
  id: string
  kind: Conversation['kind'] | null
  peer_did: string | null
  group_id: string | null
  title_cache: string | null
  unread: number
  muted: number
  last_read_ts: number | null
}

const readConversations = (db: DesktopDatabase) =>
  db.getAllAsync<ConversationRow>(
    `SELECT id, kind, peer_did, group_id, title_cache, unread, muted, last_read_ts
     FROM conversation ORDER BY last_ts DESC`,
  )

const conversationOf = (row: ConversationRow, page: MessagePage): Conversation => ({
  id: row.id,
  kind: row.kind ?? 'direct',
  did: row.peer_did ?? '',
  ...(row.group_id !== null && { groupId: row.group_id }),
  ...(row.title_cache !== null && { name: row.title_cache }),
  unread: row.unread,
  ...(row.last_read_ts && {
    lastReadTs: row.last_read_ts === NOTHING_READ ? 0 : row.last_read_ts,
  }),
  muted: row.muted !== 0,
  ...page,
})

async function loadChat(db: DesktopDatabase, row: ConversationRow): Promise<Conversation> {
  const page = await newestPage(db, row.id)
  const conversation = conversationOf(row, page)
  const watermark = conversation.lastReadTs ?? 0
  // The count is written after the rows, and the program may have ended in between.
  const mayHaveMore = row.unread > 0 || (watermark > 0 && page.messages[0]?.ts > watermark)
  if (!page.hasMore || !mayHaveMore) return conversation
  const unreadAbove = await unreadBeside(db, row.id, page, watermark)
  return unreadAbove.length > 0 ? { ...conversation, unreadAbove } : conversation
}

/** The timeline's rows. Every operation is one job of the account's queue. */
export function createChatDao(ports: ChatDaoPorts) {
  const { dbWrite, parseMedia, mediaFrameReady, mediaItemSize } = ports

  const exists = async (db: DesktopDatabase, where: string, value: string) =>
    (await db.getFirstAsync(`SELECT 1 FROM message WHERE ${where} = ? LIMIT 1`, value)) !== null

  return {
    loadChats: (db: DesktopDatabase): Promise<Conversation[]> =>
      dbWrite(async () => {
        const conversations: Conversation[] = []
        for (const row of await readConversations(db)) {
          conversations.push(await loadChat(db, row))
        }
        return conversations
      }),

    /** The conversations alone: the first look into one pages as usual. */
    loadConversationShells: (db: DesktopDatabase): Promise<Conversation[]> =>
      dbWrite(async () => {
        const rows = await readConversations(db)
        return rows.map((row) => conversationOf(row, { messages: [], hasMore: true }))
      }),

    loadOlderMessages: (db: DesktopDatabase, convId: string, cursor: MessageOrder) =>
      dbWrite(() => pageBefore(db, convId, cursor)),

    /** All that the conversation has under these ids, also those that had to stand beside others. */
    findMessages: (
      db: DesktopDatabase,
      convId: string,
      ids: readonly string[],
    ): Promise<ChatMessage[]> => dbWrite(() => messagesUnder(db, convId, ids), convId),

    /** From which devices the account has written in it, each once. */
    sendingDevices: (db: DesktopDatabase, convId: string): Promise<string[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<{ sent_dev: string }>(
          `SELECT DISTINCT sent_dev FROM message
           WHERE conv_id = ? AND from_me = 1 AND sent_dev IS NOT NULL`,
          convId,
        )
        return rows.map(({ sent_dev }) => sent_dev)
      }, convId),

    async upsertConversation(db: DesktopDatabase, conversation: Conversation, now: number) {
      const { id, messages } = conversation
      const last = messages.at(-1)
      const row = {
        id,
        kind: conversation.kind ?? 'direct',
        peer_did: conversation.did || null,
        group_id: conversation.groupId ?? null,
        title_cache: conversation.name ?? null,
        last_msg_id: last?.id ?? null,
        last_preview: last ? encodeBody(last.text) : null,
        last_ts: last?.ts ?? null,
        unread: conversation.unread,
        last_read_ts: conversation.lastReadTs || NOTHING_READ,
        muted: 0,
        pinned: 0,
        updated_at: now,
      }
      await dbWrite(() => upsert(db, CONVERSATION, row), id, db)
    },

    async setConversationMutedRow(db: DesktopDatabase, convId: string, muted: boolean) {
      const sql = 'UPDATE conversation SET muted = ? WHERE id = ?'
      await dbWrite(() => db.runAsync(sql, Number(muted), convId))
    },

    /** False where the id belongs to a message of another origin, which stays as it is. */
    async upsertMessage(
      db: DesktopDatabase,
      convId: string,
      message: ChatMessage,
    ): Promise<boolean> {
      const row = messageColumns(convId, message, ports)
      const { changes } = await dbWrite(() => upsert(db, MESSAGE, row), convId, db)
      return changes > 0
    },

    /** Writes the message in place of the row under its earlier id. False as in `upsertMessage`. */
    renameMessage: (
      db: DesktopDatabase,
      convId: string,
      earlierId: string,
      message: ChatMessage,
    ): Promise<boolean> =>
      dbWrite(async () => {
        let isWritten = false
        await db.withTransactionAsync(async () => {
          const { changes } = await upsert(db, MESSAGE, messageColumns(convId, message, ports))
          isWritten = changes > 0
          if (isWritten) await db.runAsync('DELETE FROM message WHERE id = ?', earlierId)
        })
        return isWritten
      }, convId),

    /** Answers the ids of those that changed. */
    changeMessages: (
      db: DesktopDatabase,
      convId: string,
      which: RowSelection,
      change: RowChange,
    ): Promise<string[]> =>
      dbWrite(async () => {
        const before = await selectedMessages(db, convId, which)
        const changed = before.map(change).filter((message, index) => message !== before[index])
        if (changed.length === 0) return []
        await db.withTransactionAsync(async () => {
          for (const message of changed) {
            await upsert(db, MESSAGE, messageColumns(convId, message, ports))
          }
        })
        return changed.map(({ id }) => id)
      }, convId),

    conversationHasMessages: (db: DesktopDatabase, convId: string): Promise<boolean> =>
      dbWrite(() => exists(db, 'conv_id', convId)),

    hasMessage: (db: DesktopDatabase, id: string, ownerKey: string): Promise<boolean> =>
      dbWrite(() => exists(db, 'id', id), ownerKey),

    loadCallRecord: (
      db: DesktopDatabase,
      id: string,
      ownerKey: string,
    ): Promise<CallRecord | undefined> =>
      dbWrite(async () => {
        const row = await db.getFirstAsync<
          MessageRow & { conv_id: string; peer_did: string | null }
        >(
          `SELECT ${MSG_COLS}, message.conv_id, c.peer_did
           FROM message JOIN conversation c ON c.id = message.conv_id WHERE message.id = ?`,
          id,
        )
        if (row) return { convId: row.conv_id, peerDid: row.peer_did, message: rowToMessage(row) }
      }, ownerKey),

    async updateCallRecordPreview(db: DesktopDatabase, convId: string, message: ChatMessage) {
      const sql = `UPDATE conversation SET last_preview = ?, last_ts = ?
        WHERE id = ? AND last_msg_id = ?`
      const preview = encodeBody(message.text)
      await dbWrite(() => db.runAsync(sql, preview, message.ts, convId, message.id), convId)
    },

    isCallDeleted: (db: DesktopDatabase, id: string): Promise<boolean> =>
      dbWrite(
        async () =>
          (await db.getFirstAsync('SELECT 1 FROM sync_cursor WHERE scope = ?', id)) !== null,
      ),

    /** Whatever has a `name` can come again, and is known by that. */
    async deleteMessage(db: DesktopDatabase, id: string, name?: string) {
      await dbWrite(async () => {
        if (id.startsWith('call:')) await db.runAsync(`${NOTE_DELETED_CALLS} AND id = ?`, id)
        if (name) await db.runAsync(NOTE_DELETED, JSON.stringify([name]))
        await db.runAsync('DELETE FROM message WHERE id = ?', id)
      })
    },

    /** By their names. */
    deletedMessages: (db: DesktopDatabase): Promise<string[]> =>
      dbWrite(async () => {
        const sql = "SELECT scope FROM sync_cursor WHERE cursor = 'deleted'"
        return (await db.getAllAsync<{ scope: string }>(sql)).map(({ scope }) => scope)
      }),

    /**
     * With what waits to leave it. Answers the names by which its messages are known where they come
     * again: the given ones, and those of the messages that only the database has.
     */
    deleteConversation: (
      db: DesktopDatabase,
      convId: string,
      given: readonly string[],
      namesOf: (message: ChatMessage) => readonly string[],
    ): Promise<ReadonlySet<string>> =>
      dbWrite(async () => {
        const names = new Set(given)
        for (const message of await allMessages(db, convId)) {
          for (const name of namesOf(message)) names.add(name)
        }
        await db.withTransactionAsync(async () => {
          await db.runAsync(`${NOTE_DELETED_CALLS} AND conv_id = ?`, convId)
          await db.runAsync(NOTE_DELETED, JSON.stringify([...names]))
          await db.runAsync('DELETE FROM outbox WHERE conv_id = ?', convId)
          await db.runAsync('DELETE FROM conversation WHERE id = ?', convId)
        })
        return names
      }),

    /** The local files of which messages still have to be made. */
    pendingMediaUris: (db: DesktopDatabase): Promise<string[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<Pick<MessageRow, 'payload'>>(
          `SELECT payload FROM message WHERE payload LIKE '%"pendingMediaUris"%'`,
        )
        return rows.flatMap(({ payload }) => unpackPayload(payload).pendingMediaUris ?? [])
      }),

    searchMessages: (db: DesktopDatabase, query: string, limit = 50, convId?: string) =>
      dbWrite(() => searchMessages(db, query, limit, convId)),

    recentSentFiles: (db: DesktopDatabase, limit = 20, scan = 400): Promise<RecentFile[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<Pick<MessageRow, 'id' | 'body' | 'status' | 'ts'>>(
          `SELECT id, body, status, ts FROM message
           WHERE from_me = 1 AND undecryptable = 0 AND body IS NOT NULL
           ORDER BY ts DESC LIMIT ?`,
          scan,
        )
        const files: RecentFile[] = []
        for (const { id, body, status, ts } of rows) {
          if (files.length >= limit) break
          if (status === 'sending' || status === 'failed') continue
          const payload = decodeBody(body)
          const frame = parseMedia(payload)
          if (frame?.mediaType !== 'file' || !mediaFrameReady(frame)) continue
          const { name, mime } = frame
          files.push({
            msgId: id,
            payload,
            name: name ?? mime,
            size: mediaItemSize(frame),
            mime,
            ts,
          })
        }
        return files
      }),

    async peerDidBySenderDevice(db: DesktopDatabase, deviceHex: string): Promise<string | null> {
      if (deviceHex === '') return null
      const row = await dbWrite(() =>
        db.getFirstAsync<{ peer_did: string }>(
          `SELECT c.peer_did FROM message m CROSS JOIN conversation c ON c.id = m.conv_id
           WHERE m.order_dev = ? AND c.peer_did <> '' ORDER BY m.ts DESC LIMIT 1`,
          deviceHex,
        ),
      )
      return row?.peer_did ?? null
    },
  }
}
