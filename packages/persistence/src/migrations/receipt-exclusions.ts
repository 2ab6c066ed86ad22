import type { Migration } from './step.ts'

/** Which messages receipts leave out: those refused here, and those that a peer's receipts name. */
export const receiptExclusions: Migration = {
  version: 16,
  sql: `
    CREATE TABLE IF NOT EXISTS receipt_exclusion (
      peer_hex TEXT NOT NULL,
      sender_dev TEXT NOT NULL,
      ranges TEXT NOT NULL,
      open INTEGER NOT NULL DEFAULT 0,
      PRIMARY KEY (peer_hex, sender_dev)
    );
    CREATE TABLE IF NOT EXISTS receipt_cache (
      peer_hex TEXT NOT NULL,
      ack_dev TEXT NOT NULL,
      kind TEXT NOT NULL,
      w TEXT NOT NULL,
      exclusions TEXT NOT NULL,
      PRIMARY KEY (peer_hex, ack_dev, kind)
    );
  `,
}
