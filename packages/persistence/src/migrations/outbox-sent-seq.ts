import type { Migration } from './step.ts'

/** A text that goes out again after a restart keeps its number, so the peer sees it once. */
export const outboxSentSeq: Migration = {
  version: 14,
  sql: 'ALTER TABLE outbox ADD COLUMN sent_seq INTEGER',
}
