/** The schema of an account's database, and the form of the texts in it. */
export { decodeBody, encodeBody } from './body.ts'
export { HAS_NONCE, NONCE, ORDER_KEY } from './lookup-indexes.ts'
export { runMigrations } from './run.ts'
export type { Migration, MigrationContext } from './step.ts'
export { MAX_MIGRATION_VERSION, MIGRATIONS } from './steps.ts'
