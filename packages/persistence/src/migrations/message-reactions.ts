/*
 * Adds a nullable text column, so messages already stored have NULL reactions.
 */
import type { Migration } from './step.ts'

export const messageReactions: Migration = {
  version: 4,
  sql: 'ALTER TABLE message ADD COLUMN reactions TEXT',
}
