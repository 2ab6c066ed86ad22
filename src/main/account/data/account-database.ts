/*
 * Binds a driver and a key store to the account database, keyed by `didKey`; migrations get the
 * same `searchableText` that `createConversationData` gives the chat DAO.
 */
import { searchableText } from '@quorl/app-core/domains/conversation'
import { didKey } from '@quorl/app-core/lib'
import {
  type AccountDb,
  createAccountDb,
  type DesktopSqlDriver,
  type KeyStore,
} from '@quorl/persistence/database'
import { runMigrations } from '@quorl/persistence/migrations'

export const createAccountDatabase = (driver: DesktopSqlDriver, keyStore: KeyStore): AccountDb =>
  createAccountDb({
    driver,
    keyStore,
    accountId: didKey,
    migrate: (db) => runMigrations(db, { searchableText }),
  })
