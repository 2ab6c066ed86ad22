import type { Migration } from './step.ts'

/** Other programs of the account's databases fill this table; this one leaves it alone. */
export const messageTranslation: Migration = {
  version: 13,
  sql: `
    CREATE TABLE IF NOT EXISTS message_translation (
      message_id TEXT NOT NULL,
      tgt_lang TEXT NOT NULL,
      src_lang TEXT,
      translation TEXT NOT NULL,
      kind TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      PRIMARY KEY (message_id, tgt_lang)
    );
    CREATE INDEX IF NOT EXISTS idx_msg_trans_msg ON message_translation(message_id);
  `,
}
