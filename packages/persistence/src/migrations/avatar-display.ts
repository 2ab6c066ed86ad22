/*
 * Adds a table with one avatar reference and file for each user or group, and an index to find
 * rows by reference.
 */
import type { Migration } from './step.ts'

export const avatarDisplay: Migration = {
  version: 17,
  sql: `
    CREATE TABLE IF NOT EXISTS avatar_display (
      entity_kind TEXT NOT NULL CHECK (entity_kind IN ('user', 'group')),
      entity_id TEXT NOT NULL,
      avatar_ref TEXT NOT NULL,
      file_uri TEXT NOT NULL,
      PRIMARY KEY (entity_kind, entity_id)
    );
    CREATE INDEX IF NOT EXISTS avatar_display_ref ON avatar_display(avatar_ref);
  `,
}
