import { cmpMessage, messageOf, singleFlight } from '../../../lib/index.ts'
import type { ChatMessage, Conversation, RowChange, RowSelection } from './message.ts'
import type { MessageState } from './message-state.ts'
import { suffixedRowId } from './privacy-rows.ts'
import { changeRow, conversationOf, dropRow, rowOf, withOlderPage, withUnread } from './rows.ts'
import { watermarkFor } from './unread.ts'
import { createWrites } from './writes.ts'

const NOT_READY_LOG_MS = 10_000
/** A ringing call waits for it. */
const HEADLESS_BUDGET_MS = 300

export interface MessageStoragePorts<Db> {
  getAccountDb(): Db | null
  openAccountDb(did: string): Promise<Db>
  upsertConversation(db: Db, conversation: Conversation, now: number): Promise<void>
  /** False where a message of another origin holds the row's id. */
  upsertMessage(db: Db, convId: string, row: ChatMessage): Promise<boolean>
  /** Both at once: the row comes, and the one under its earlier id goes. False as above. */
  renameMessage(db: Db, convId: string, earlierId: string, row: ChatMessage): Promise<boolean>
  deleteMessage(db: Db, rowId: string, name?: string): Promise<void>
  /** Answers the names of all its messages, of which these are known already. */
  deleteConversation(
    db: Db,
    convId: string,
    names: readonly string[],
    namesOf: (row: ChatMessage) => readonly string[],
  ): Promise<ReadonlySet<string>>
  /** The names under which messages were deleted. */
  deletedMessages(db: Db): Promise<readonly string[]>
  /** Reads, changes and writes in one step. Answers the ids of the rows that changed. */
  changeMessages(db: Db, convId: string, which: RowSelection, change: RowChange): Promise<string[]>
  /** Also those whose id another origin's message holds. */
  findMessages(db: Db, convId: string, ids: readonly string[]): Promise<readonly ChatMessage[]>
  sendingDevices(db: Db, convId: string): Promise<readonly string[]>
  loadChats(db: Db): Promise<readonly Conversation[]>
  loadConversationShells(db: Db): Promise<readonly Conversation[]>
  daoLoadOlder(
    db: Db,
    convId: string,
    oldest: ChatMessage,
  ): Promise<{ messages: readonly ChatMessage[]; hasMore: boolean }>
  serverTimeNow(): number
  resetAvatarDisplayCache(): void
  loadAvatarDisplayCache(did: string, db: Db): Promise<void> | undefined
  timedHydrate<T>(key: string, run: () => Promise<T>, describe: (result: T) => string): Promise<T>
  markHydrateOffset(label: string): void
  resumeOutbox(): Promise<void> | undefined
  pushLog(
    stage: string,
    level: 'warn',
    message: string,
    options: { ctx: Readonly<Record<string, string>> },
  ): void
}

export type MessageStorage<Db = unknown> = ReturnType<typeof createMessageStorage<Db>>

const logWriteFailure = (error: unknown): void => console.warn('[chat] 写库失败:', messageOf(error))

const describeChats = (conversations: readonly Conversation[]): string => {
  const rows = conversations.reduce((count, { messages }) => count + messages.length, 0)
  return `${conversations.length} conversations, ${rows} rows`
}

/** Accounts of earlier builds have no watermark: what they had not counted as unread was read. */
function withWatermark(conversation: Conversation): Conversation {
  const { lastReadTs, unread, messages } = conversation
  if (lastReadTs !== undefined || unread > 0 || messages.length === 0) return conversation
  return { ...conversation, lastReadTs: watermarkFor(messages) }
}

/**
 * Keeps the timeline in the account's database. Writes are started and not waited for: the
 * database does them in the order in which they were asked for.
 */
export function createMessageStorage<Db>(state: MessageState, ports: MessageStoragePorts<Db>) {
  /** The conversations that the database has as they are, or is about to. */
  const writes = new WeakMap<Conversation, object>()
  /** The ids of those that it has at all: a row cannot be written before its conversation. */
  const stored = new Set<string>()
  /** The rows that were deleted with a conversation, which stays on the timeline for a while. */
  const deleted = new Map<string, Set<string>>()
  /** What is written above the loaded rows of a conversation while an older page is on its way. */
  const arriving = new Map<string, ChatMessage[]>()
  const background = createWrites(logWriteFailure)
  /** Made again like other writes, but nothing that arrives waits for them. */
  const deletions = createWrites(logWriteFailure)
  let deletedNames: Promise<Set<string>> | undefined
  let notReadyLoggedAt = Number.NEGATIVE_INFINITY
  let generation = 0

  const isGateOpen = (): boolean => state.ownerDid !== null && !state.loading

  function persistable(): Db | null {
    if (isGateOpen()) return ports.getAccountDb()
    const now = ports.serverTimeNow()
    if (now - notReadyLoggedAt > NOT_READY_LOG_MS) {
      notReadyLoggedAt = now
      ports.pushLog(
        'receive',
        'warn',
        'storage not ready; not persisting (message lives only in memory and dies with the process)',
        { ctx: { owner: state.ownerDid === null ? 'null' : 'set', loading: `${state.loading}` } },
      )
    }
    return null
  }

  function noteStored(conversations: readonly Conversation[]): void {
    for (const conversation of conversations) {
      writes.set(conversation, {})
      stored.add(conversation.id)
    }
  }

  async function writeConversation(db: Db, conversation: Conversation): Promise<void> {
    const write = {}
    writes.set(conversation, write)
    stored.add(conversation.id)
    try {
      await ports.upsertConversation(db, conversation, ports.serverTimeNow())
    } catch (error) {
      // A later write of the same value may have succeeded, or still do so.
      if (writes.get(conversation) === write) {
        writes.delete(conversation)
        stored.delete(conversation.id)
      }
      throw error
    }
  }

  /** A write that is made again later has no place once its account or its conversation is gone. */
  function writeIn(
    convId: string,
    key: unknown,
    write: (db: Db, conversation: Conversation) => Promise<void>,
  ): void {
    const db = persistable()
    if (!db) return
    background.start(key, async () => {
      const conversation = conversationOf(state, convId)
      if (conversation && ports.getAccountDb() === db) await write(db, conversation)
    })
  }

  function persistConvNow(convId: string): void {
    writeIn(convId, `conversation ${convId}`, writeConversation)
  }

  /** Device ids can be claimed by anybody, so two accounts' messages may come under one id. */
  async function writeUnderOwnId(db: Db, convId: string, refused: ChatMessage): Promise<void> {
    const id = suffixedRowId(refused)
    if (rowOf(conversationOf(state, convId), id)) return dropRow(state, convId, refused.id)
    const renamed = changeRow(state, convId, refused.id, (row) => ({ ...row, id }))
    await ports.upsertMessage(db, convId, renamed ?? { ...refused, id })
  }

  /**
   * In a privacy group the account's devices number their texts together, and two of them may take the
   * same one. The text that was there first need not be loaded.
   */
  async function holdsAnother(db: Db, convId: string, row: ChatMessage): Promise<boolean> {
    const stored = await ports.findMessages(db, convId, [row.id])
    return stored.some(
      (other) =>
        other.id === row.id && !other.undecryptable && suffixedRowId(other) !== suffixedRowId(row),
    )
  }

  function persistMsg(convId: string, row: ChatMessage): void {
    arriving.get(convId)?.push(row)
    if (deleted.get(convId)?.has(row.id)) return
    writeIn(convId, `row ${row.id}`, async (db) => {
      if (!stored.has(convId)) persistConvNow(convId)
      const isWritten = await ports.upsertMessage(db, convId, row)
      if (!isWritten) await writeUnderOwnId(db, convId, row)
    })
  }

  /** Its page may have been read just before the stored row was changed. */
  function changeIfLoaded(convId: string, rowId: string, change: RowChange): void {
    const row = rowOf(conversationOf(state, convId), rowId)
    const changed = row && change(row)
    if (!changed || changed === row) return
    changeRow(state, convId, rowId, () => changed)
    persistMsg(convId, changed)
  }

  async function readDeletedNames(): Promise<Set<string>> {
    const db = ports.getAccountDb()
    if (!db) return new Set()
    const names = deletedNames ?? ports.deletedMessages(db).then((all) => new Set(all))
    deletedNames = names
    names.catch(() => {
      if (deletedNames === names) deletedNames = undefined
    })
    return names
  }

  function noteDeleted(names: Iterable<string>): void {
    readDeletedNames().then((known) => {
      for (const name of names) known.add(name)
    }, logWriteFailure)
  }

  async function load(did: string, isCurrent: () => boolean): Promise<void> {
    const db = await ports.openAccountDb(did)
    if (!isCurrent()) return
    await ports.loadAvatarDisplayCache(did, db)
    const run = () => ports.loadChats(db)
    const conversations = await ports.timedHydrate('loadChats', run, describeChats)
    if (!isCurrent()) return
    state.conversations = conversations.map((chat) => withUnread(withWatermark(chat)))
    noteStored(state.conversations)
  }

  async function resumeOutbox(): Promise<void> {
    try {
      await ports.resumeOutbox()
    } catch (error) {
      console.warn('[outbox] 恢复失败:', messageOf(error))
    }
  }

  state.bindPersistence(persistConvNow)

  return {
    persistable,
    persistConvNow,
    persistMsg,

    /** Whether the database has all that was shown until now. It is asked again for what it refused. */
    flushWrites: background.flush,

    isPersistReady: (): boolean => isGateOpen() && ports.getAccountDb() !== null,

    /** Whether the database has this very value, or is about to. */
    hasConversationWrite: (conversation: Conversation): boolean => writes.has(conversation),

    persistConv: (convId: string): void => state.persistConversation(convId),

    /**
     * Writes a row that had another id. Completes when the database has it, however long the disk is
     * full, and never fails.
     */
    persistRenamed(convId: string, earlierId: string, row: ChatMessage): Promise<void> {
      const gone = deleted.get(convId)
      if (gone?.has(earlierId)) {
        gone.add(row.id)
        return Promise.resolve()
      }
      const { promise, resolve } = Promise.withResolvers<void>()
      const db = persistable()
      if (!db) resolve()
      else {
        background.start(`row ${earlierId}`, async () => {
          const { kind, hasMore } = conversationOf(state, convId) ?? {}
          const isTaken = kind === 'privacy' && hasMore && (await holdsAnother(db, convId, row))
          const conversation = conversationOf(state, convId)
          if (conversation && ports.getAccountDb() === db) {
            if (!stored.has(convId)) persistConvNow(convId)
            // It may have changed since, and that may be written already.
            const latest = rowOf(conversation, row.id)
            if (!latest) await ports.deleteMessage(db, earlierId)
            else if (isTaken || !(await ports.renameMessage(db, convId, earlierId, latest))) {
              await writeUnderOwnId(db, convId, latest)
              await ports.deleteMessage(db, earlierId)
            }
          }
          resolve()
        })
      }
      return promise
    },

    /** For rows that are not loaded: receipts, edits and reactions concern them too. */
    changeStoredRows(convId: string, which: RowSelection, change: RowChange): void {
      if (!conversationOf(state, convId)?.hasMore) return
      writeIn(convId, Symbol(), async (db) => {
        const changed = await ports.changeMessages(db, convId, which, change)
        for (const rowId of changed) changeIfLoaded(convId, rowId, change)
      })
    },

    /**
     * What the database alone has under these ids or nonces: most rows of a long conversation are not
     * loaded.
     */
    async findStoredRows(convId: string, ids: readonly string[]): Promise<readonly ChatMessage[]> {
      const db = ports.getAccountDb()
      const isPartial = conversationOf(state, convId)?.hasMore === true
      return db && isPartial && ids.length > 0 ? ports.findMessages(db, convId, ids) : []
    },

    /** From which devices of the account the conversation has messages, by their ids in hex. */
    async sendingDevicesOf(convId: string): Promise<readonly string[]> {
      const db = ports.getAccountDb()
      return db ? ports.sendingDevices(db, convId) : []
    },

    /** What has a name is not shown again, however often it comes. */
    persistDelMsg(rowId: string, name?: string): void {
      const db = persistable()
      if (!db) return
      background.start(`row ${rowId}`, async () => {
        if (ports.getAccountDb() === db) await ports.deleteMessage(db, rowId, name)
      })
      if (name) noteDeleted([name])
    },

    /**
     * What was in a conversation is not shown again: these rows, and those that are not loaded.
     * Completes once it was tried, and never fails.
     */
    deleteConversation(
      db: Db,
      convId: string,
      rows: readonly ChatMessage[],
      namesOf: (row: ChatMessage) => readonly string[],
    ): Promise<void> {
      const loaded = rows.flatMap(namesOf)
      noteDeleted(loaded)
      deleted.set(convId, new Set(rows.map(({ id }) => id)))
      const { promise, resolve } = Promise.withResolvers<void>()
      deletions.start(convId, async () => {
        try {
          if (ports.getAccountDb() !== db) return
          // What comes before the conversation has left the list writes it anew, but none of these rows.
          stored.delete(convId)
          noteDeleted(await ports.deleteConversation(db, convId, loaded, namesOf))
        } finally {
          resolve()
        }
      })
      return promise
    },

    async wasDeleted(row: Pick<ChatMessage, 'id' | 'text' | 'nonce'>): Promise<boolean> {
      const names = await readDeletedNames()
      return names.has(suffixedRowId(row)) || (row.nonce !== undefined && names.has(row.nonce))
    },

    async loadChatForDid(did: string): Promise<void> {
      const current = ++generation
      const isCurrent = () => current === generation && state.ownerDid === did
      ports.resetAvatarDisplayCache()
      state.loading = true
      state.loaded = false
      state.conversations = []
      state.activeConversationId = null
      state.ownerDid = did
      stored.clear()
      deleted.clear()
      deletedNames = undefined
      state.emit()
      try {
        await load(did, isCurrent)
      } catch (error) {
        console.warn('[chat] 加载失败:', messageOf(error))
      }
      if (!isCurrent()) return
      state.loading = false
      state.loaded = true
      state.emit()
      ports.markHydrateOffset('chatsReady')
      void resumeOutbox()
    },

    /** For a start that must be fast: the conversations alone, so that what arrives can be stored. */
    async prepareChatStorageForHeadless(did: string): Promise<void> {
      if (state.ownerDid !== null) return
      const start = performance.now()
      state.ownerDid = did
      try {
        const db = await ports.openAccountDb(did)
        const conversations = await ports.loadConversationShells(db)
        if (state.ownerDid !== did) return
        state.conversations = conversations
        noteStored(conversations)
        state.emit()
        const ms = Math.round(performance.now() - start)
        console.log(`[chat] headless 存储就绪:会话骨架 ${conversations.length} 条,耗时 ${ms}ms`)
        if (ms > HEADLESS_BUDGET_MS) {
          console.warn(
            `[chat] headless preparation exceeded its ${HEADLESS_BUDGET_MS}ms budget: ${ms}ms`,
          )
        }
      } catch (error) {
        console.warn('[chat] headless 存储准备失败(消息可能只在内存):', messageOf(error))
      }
    },

    /** Who asks while the page is on its way waits for the same one. */
    loadOlderMessages: singleFlight(async (convId: string): Promise<void> => {
      const before = conversationOf(state, convId)
      const oldest = before?.messages[0]
      const db = ports.getAccountDb()
      if (!before?.hasMore || !oldest || !db) return
      const current = generation
      const written: ChatMessage[] = []
      arriving.set(convId, written)
      try {
        const page = await ports.daoLoadOlder(db, convId, oldest)
        if (current !== generation) return
        const arrived = written.filter((row) => cmpMessage(row, oldest) < 0)
        state.replace(convId, (conversation) => withOlderPage(conversation, page, arrived))
      } catch (error) {
        console.warn('[chat] 加载更早失败:', messageOf(error))
      } finally {
        arriving.delete(convId)
      }
    }),
  }
}
