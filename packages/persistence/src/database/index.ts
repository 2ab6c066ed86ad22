/** The encrypted database of each account, and what its queries stand on. */
export { type AccountDb, type AccountDbPorts, createAccountDb } from './account-db.ts'
export type { KeyStore } from './account-key.ts'
export type { DbWrite } from './job-queue.ts'
export type {
  DesktopDatabase,
  DesktopSqlDriver,
  SqlParameters,
  SqlValue,
  StatementResult,
} from './ports.ts'
