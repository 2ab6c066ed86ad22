/*
 * Builds the storage half of a test account: the daos, a `MessageState` and the message storage,
 * all over one account database and one clock. An installation owns the SQL driver and the
 * database keys, and each `start` puts a fresh account over them. A test can therefore stop one
 * run and start another that finds the same rows with nothing left in memory.
 */
import {
  createChatDao,
  createContactDao,
  createConvPrefDao,
  cursorOf,
} from '@quorl/persistence/dao'
import { type AccountDb, createAccountDb, type DesktopDatabase } from '@quorl/persistence/database'
import { runMigrations } from '@quorl/persistence/migrations'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { didKey } from '../../../lib/index.ts'
import { searchableText } from '../../conversation/index.ts'
import {
  type ChatMessage,
  createMessageStorage,
  MessageState,
  mediaFrameReady,
  mediaItemSize,
  parseMedia,
} from '../index.ts'

export const ALICE = 'did:vq:a11ce000000000000000000000000000'
export const BOB = 'did:vq:b0b00000000000000000000000000000'

export type Account = ReturnType<typeof createAccount>

/** One run of the program over the account's database, with a clock that the test sets. */
export function createAccount(accounts: AccountDb, clock: { now: number }) {
  const serverTimeNow = () => clock.now
  const { dbWrite, getAccountDb, openAccountDb } = accounts
  const chats = createChatDao({
    dbWrite,
    searchableText,
    parseMedia,
    mediaFrameReady,
    mediaItemSize,
  })
  const state = new MessageState({ serverTimeNow })
  const ports = {
    ...chats,
    // Calls without an argument, whatever the storage passes.
    getAccountDb: () => getAccountDb(),
    openAccountDb,
    daoLoadOlder: (db: DesktopDatabase, convId: string, oldest: ChatMessage) =>
      chats.loadOlderMessages(db, convId, cursorOf(oldest)),
    serverTimeNow,
    resetAvatarDisplayCache() {},
    loadAvatarDisplayCache: async () => {},
    timedHydrate: <T>(_: string, run: () => Promise<T>) => run(),
    markHydrateOffset() {},
    resumeOutbox: async () => {},
    pushLog() {},
  }
  return {
    accounts,
    chats,
    clock,
    ports,
    state,
    storage: createMessageStorage(state, ports),
    prefRows: createConvPrefDao(dbWrite),
    contactRows: createContactDao({ dbWrite, serverTimeNow }),
    /** What was asked for before is written by then. */
    stop: () => accounts.closeAccountDb(),
  }
}

/** The files of one installation, which outlive the runs of the program. */
export function createInstallation(directory: string) {
  // The keys live in this closure, not in the directory. A second `start` finds the key that the
  // first one stored, but a second installation over the same directory would not.
  const keys = new Map<string, string>()
  const driver = createDesktopSqlDriver({ directory })
  const keyStore = {
    get: async (name: string) => keys.get(name) ?? null,
    set: async (name: string, key: string) => void keys.set(name, key),
    remove: async (name: string) => void keys.delete(name),
  }
  const migrate = (db: DesktopDatabase) => runMigrations(db, { searchableText })
  return {
    // The default clock is a new object for each call, so two runs share their time only if the
    // test passes the same one.
    start: (clock = { now: 1000 }): Account =>
      createAccount(createAccountDb({ driver, keyStore, migrate, accountId: didKey }), clock),
  }
}
