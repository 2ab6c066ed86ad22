import {
  createChatDao,
  createContactDao,
  createConvPrefDao,
  createOutboxDao,
  cursorOf,
} from '@quorl/persistence/dao'
import { createAccountDb, type DesktopDatabase } from '@quorl/persistence/database'
import { runMigrations } from '@quorl/persistence/migrations'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { searchableText } from '../../conversation/index.ts'
import { decodeOutboxPayload } from '../chat/outbox/index.ts'
import {
  createMessageStorage,
  MessageState,
  mediaFrameReady,
  mediaItemSize,
  parseMedia,
} from '../index.ts'

export const ALICE = 'did:vq:a11ce000000000000000000000000000'
export const BOB = 'did:vq:b0b00000000000000000000000000000'

export type Account = ReturnType<ReturnType<typeof createInstallation>['start']>

/** The files of one installation, which outlive the runs of the program. */
export function createInstallation(directory: string) {
  const keys = new Map<string, string>()
  const driver = createDesktopSqlDriver({ directory })

  return {
    /** One run of the program, with a clock that the test sets. */
    start(clock = { now: 1000 }) {
      const serverTimeNow = () => clock.now
      const accounts = createAccountDb({
        driver,
        keyStore: {
          get: async (name) => keys.get(name) ?? null,
          set: async (name, key) => void keys.set(name, key),
          remove: async (name) => void keys.delete(name),
        },
        migrate: (db) => runMigrations(db, { searchableText }),
        accountId: (did) => did.slice('did:vq:'.length),
      })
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
        getAccountDb: () => getAccountDb(),
        openAccountDb,
        daoLoadOlder: (db: DesktopDatabase, convId: string, oldest: Parameters<typeof cursorOf>[0]) =>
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
        outboxRows: createOutboxDao({ dbWrite, serverTimeNow, decodeOutboxPayload }),
        prefRows: createConvPrefDao(dbWrite),
        contactRows: createContactDao({ dbWrite, serverTimeNow }),
        /** What was asked for before is written by then. */
        stop: () => accounts.closeAccountDb(),
      }
    },
  }
}
