import type { Migration } from './step.ts'

/** Of two devices' remarks the later one wins; `updated_at` changes with every column. */
export const remarkTime: Migration = {
  version: 9,
  sql: 'ALTER TABLE contact ADD COLUMN remark_at INTEGER NOT NULL DEFAULT 0',
}
