import type { Migration } from './step.ts'

/** A received message lives here, still sealed, until its outcome is on disk. */
export const pendingInbound: Migration = {
  version: 12,
  sql: `
    CREATE TABLE IF NOT EXISTS pending_inbound (
      id TEXT PRIMARY KEY,
      peer_did TEXT NOT NULL,
      sender_hex TEXT NOT NULL,
      device_hex TEXT NOT NULL,
      seq INTEGER NOT NULL,
      message_type INTEGER NOT NULL,
      wire BLOB NOT NULL,
      tries INTEGER NOT NULL DEFAULT 0,
      first_seen INTEGER NOT NULL,
      last_try INTEGER
    );
    CREATE INDEX IF NOT EXISTS idx_pending_sender ON pending_inbound(sender_hex, device_hex, seq);
    CREATE INDEX IF NOT EXISTS idx_pending_peer ON pending_inbound(peer_did, seq);
  `,
}
