import type { Migration } from './step.ts'

/** What a message carries besides its text survives a restart. */
export const messagePayload: Migration = {
  version: 7,
  sql: 'ALTER TABLE message ADD COLUMN payload TEXT',
}
