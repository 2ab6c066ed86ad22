import { type AppCore, messageStateOf } from '@quorl/app-core/api'
import { createConvPrefsStore, searchableText } from '@quorl/app-core/domains/conversation'
import {
  type ChatMessage,
  createMessageStorage,
  mediaFrameReady,
  mediaItemSize,
  parseMedia,
} from '@quorl/app-core/domains/message'
import { decodeOutboxPayload } from '@quorl/app-core/domains/message/chat/outbox'
import { createLaterTries, createListeners, type ErrorCode, messageOf } from '@quorl/app-core/lib'
import { createChatDao, createConvPrefDao, createOutboxDao, cursorOf } from '@quorl/persistence/dao'
import type { DesktopDatabase, DesktopSqlDriver, KeyStore } from '@quorl/persistence/database'
import type { SystemLifecycleEvent } from '@quorl/platform-desktop/lifecycle'
import { isDiskFull, tellCause } from '../../desktop/log/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { createAccountDatabase } from './account-database.ts'
import type { InstalledServices } from './installed.ts'
import { createMessageNames } from './message-names.ts'
import { observed } from './observed-driver.ts'

export interface SystemEvents {
  onEvent(listener: (event: SystemLifecycleEvent) => void): () => void
}

export interface ConversationDataOptions {
  readonly driver: DesktopSqlDriver
  readonly secureStorage: KeyStore
  readonly did: string
  readonly deviceId: string
  readonly systemLifecycle: SystemEvents
  /** There is room again on a disk that was too full to read anything: the account can be loaded. */
  onReadable?(): void
}

type NetStep = 'store' | 'waku' | 'blocks'
type StepResult = 'pending' | 'ok' | 'fail'

const LOAD_ERROR = 'ERR_CONVERSATIONS_LOAD'
const LONGEST_PAUSE_MS = 20_000

export type ConversationData = ReturnType<typeof createConversationData>

/**
 * What the program has of one account: its database, its timeline and how it keeps its
 * conversations. It works without a network; whoever has one says how far the account is connected.
 */
export function createConversationData(core: AppCore, options: ConversationDataOptions) {
  const { driver, secureStorage, did, deviceId, systemLifecycle } = options
  const state = messageStateOf(core)
  const { serverTimeNow } = state
  const listeners = createListeners<[]>((error) =>
    console.warn('[desktop-conversations] listener_failed', { message: messageOf(error) }),
  )
  const steps: Record<NetStep, StepResult> = {
    store: 'pending',
    waku: 'pending',
    blocks: 'pending',
  }
  let isOffline = false
  let isClosed = false
  let loadError: ErrorCode | undefined
  let isFull = false
  /** What is given back: the parts of the account add to it what they bring. */
  const installed: Partial<InstalledServices> & { readonly loadError: ErrorCode | undefined } = {
    get loadError() {
      return loadError
    },
  }

  /** Looks again and again whether there is room by now. */
  const later = createLaterTries(makeSureOfRoom, LONGEST_PAUSE_MS)

  function noteFailure(error: unknown): void {
    if (isFull || isClosed || !isDiskFull(error)) return
    isFull = true
    tellCause(error)
    later.note(did, true)
    listeners.emit()
  }

  async function makeSureOfRoom(): Promise<void> {
    const db = await database.openAccountDb(did)
    await dbWrite(() =>
      db.withTransactionAsync(async () => {
        // Writes a page, with what stands there.
        const version = await db.getFirstAsync<{ user_version: number }>('PRAGMA user_version')
        await db.execAsync(`PRAGMA user_version = ${version?.user_version}`)
      }),
    )
    if (isClosed) return
    later.note(did, false)
    isFull = false
    if (loadError) options.onReadable?.()
    else listeners.emit()
  }

  const database = createAccountDatabase(observed(driver, noteFailure), secureStorage)
  const { dbWrite, getAccountDb } = database
  const chats = createChatDao({
    dbWrite,
    searchableText,
    parseMedia,
    mediaFrameReady,
    mediaItemSize,
  })
  const prefRows = createConvPrefDao(dbWrite)

  /** The stores only log a failed read and go on empty, which must not pass for an empty account. */
  const guarded =
    <Args extends unknown[], T>(read: (...args: Args) => Promise<T>) =>
    async (...args: Args): Promise<T> => {
      try {
        return await read(...args)
      } catch (error) {
        loadError = tellCause(error) ?? LOAD_ERROR
        throw new DesktopSessionError(LOAD_ERROR)
      }
    }
  const openAccountDb = guarded(database.openAccountDb)

  const prefs = createConvPrefsStore({
    repository: {
      getAccountDb: () => getAccountDb(),
      openAccountDb,
      loadAllPrefs: guarded(prefRows.loadAllPrefs),
      upsertPref: prefRows.upsertPref,
    },
    async loadSync() {
      if (installed.loadPrefSync) return installed.loadPrefSync()
      throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
    },
    serverTimeNow,
    applyGroupNotePrefs: async (...notes) => installed.applyGroupNotePrefs?.(...notes),
  })
  const messages = createMessageStorage(state, {
    ...chats,
    getAccountDb: () => getAccountDb(),
    openAccountDb,
    loadChats: guarded(chats.loadChats),
    daoLoadOlder: (db: DesktopDatabase, convId: string, oldest: ChatMessage) =>
      chats.loadOlderMessages(db, convId, cursorOf(oldest)),
    serverTimeNow,
    resetAvatarDisplayCache: () => installed.display?.reset(),
    loadAvatarDisplayCache: (...account) => installed.display?.load(...account),
    timedHydrate: (_, run) => run(),
    markHydrateOffset() {},
    resumeOutbox: async () => {}, // its texts wait until messages may pass
    pushLog: () =>
      console.warn('[desktop-conversations] persistence_failed', {
        code: 'ERR_CONVERSATIONS_WRITE',
      }),
  })

  const releaseSystem = systemLifecycle.onEvent((event) => {
    if (event.type !== 'network') return
    isOffline = !event.onlineHint
    listeners.emit()
  })

  const messageNames = createMessageNames()
  const releaseSent = state.onSent((sent) => {
    const { rowId, id } = sent
    messageNames.noteSent(sent)
    // An answer that was begun before its text left goes on with it, also in a chat that is closed.
    for (const { sessionId, draft } of prefs.getSnapshot().values()) {
      if (draft?.replyToMessageId !== rowId) continue
      prefs.setDraft(sessionId, { ...draft, replyToMessageId: id })
    }
  })

  async function load(): Promise<void> {
    await prefs.loadConvPrefsForDid(did)
    if (!loadError && !isClosed) await messages.loadChatForDid(did)
    listeners.emit()
  }
  const ready = load()

  async function close(): Promise<void> {
    isClosed = true
    later.forget()
    listeners.clear()
    releaseSystem()
    releaseSent()
    await ready
    await messages.flushWrites()
    state.clear()
    prefs.clearConvPrefsInMemory()
    await database.closeAccountDb()
  }
  let closing: Promise<void> | undefined

  return Object.assign(installed, {
    accountDid: did,
    deviceId,
    serverTimeNow,
    database,
    chats,
    outboxRows: createOutboxDao({ dbWrite, serverTimeNow, decodeOutboxPayload }),
    messages,
    messageNames,
    prefs,
    /** Completes when what is stored here has been read, or could not be. */
    ready,

    install(services: Partial<InstalledServices>): void {
      Object.assign(installed, services)
    },

    /** For the parts: something that a list or a chat may show has changed. */
    noteChange: listeners.emit,

    /** Tells of what is neither in the timeline nor kept with a conversation, as the connection. */
    subscribeStatus: listeners.add,

    /** Tells of every change that a list or a chat may show, and where only a draft's words are new. */
    subscribe(listener: (isWriting?: boolean) => void): () => void {
      const releases = [
        listeners.add(listener),
        state.subscribe(listener),
        prefs.subscribeConvPrefs(listener),
        installed.display?.subscribe(listener) ?? (() => {}),
      ]
      return () => {
        for (const release of releases) release()
      }
    },

    noteNetStep(step: NetStep, result: StepResult): void {
      if (isClosed || steps[step] === result) return
      steps[step] = result
      listeners.emit()
    },

    /** Nothing new is kept while it is. */
    isDiskFull: (): boolean => isFull,

    /** Unknown while nobody connects it. */
    connection(): 'unknown' | 'failed' | 'connected' | 'connecting' {
      if (loadError) return 'unknown'
      const results = Object.values(steps)
      if (isOffline || results.includes('fail')) return 'failed'
      return results.every((result) => result === 'ok') ? 'connected' : 'connecting'
    },

    /** Whoever writes for the account has to have ended. */
    close(): Promise<void> {
      closing ??= close()
      return closing
    },
  })
}
