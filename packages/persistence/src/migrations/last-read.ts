/*
 * Gives each conversation a last-read time; existing rows start at 0.
 */
import type { Migration } from './step.ts'

export const lastRead: Migration = {
  version: 6,
  sql: 'ALTER TABLE conversation ADD COLUMN last_read_ts INTEGER NOT NULL DEFAULT 0',
}
