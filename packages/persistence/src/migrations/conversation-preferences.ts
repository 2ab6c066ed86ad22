import type { Migration } from './step.ts'

/** Keyed by session address, as the store keeps them. Hidden, deleted and drafts stay here. */
export const conversationPreferences: Migration = {
  version: 5,
  sql: `
    CREATE TABLE IF NOT EXISTS conv_pref (
      session_id TEXT PRIMARY KEY,
      pinned INTEGER NOT NULL DEFAULT 0,
      pinned_at INTEGER,
      muted INTEGER NOT NULL DEFAULT 0,
      mute_until INTEGER,
      read_watermark INTEGER NOT NULL DEFAULT 0,
      version INTEGER NOT NULL DEFAULT 0,
      updated_at INTEGER NOT NULL DEFAULT 0,
      hidden INTEGER NOT NULL DEFAULT 0,
      deleted INTEGER NOT NULL DEFAULT 0,
      draft_text TEXT,
      draft_mentions TEXT,
      draft_reply_to TEXT,
      draft_updated_at INTEGER
    );
    CREATE INDEX IF NOT EXISTS idx_conv_pref_version ON conv_pref(version);
  `,
}
