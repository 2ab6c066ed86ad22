import type { Migration } from './step.ts'

/** A message opens once: its plaintext is kept until it has been merged. */
export const pendingPlaintext: Migration = {
  version: 15,
  sql: `
    ALTER TABLE pending_inbound ADD COLUMN plaintext BLOB;
    ALTER TABLE pending_inbound ADD COLUMN reason TEXT;
    ALTER TABLE pending_inbound ADD COLUMN gen INTEGER NOT NULL DEFAULT -1;
  `,
}
