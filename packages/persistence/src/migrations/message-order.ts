import type { Migration } from './step.ts'

/** Rows keep the place that the sender's clock gave them, and what receipts address. */
export const messageOrder: Migration = {
  version: 2,
  sql: `
    ALTER TABLE message ADD COLUMN order_l INTEGER;
    ALTER TABLE message ADD COLUMN order_c INTEGER;
    ALTER TABLE message ADD COLUMN order_dev TEXT;
    ALTER TABLE message ADD COLUMN order_seq INTEGER;
    ALTER TABLE message ADD COLUMN sent_seq INTEGER;
    ALTER TABLE message ADD COLUMN sent_dev TEXT;
    ALTER TABLE message ADD COLUMN undecryptable INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE message ADD COLUMN error TEXT;
  `,
}
