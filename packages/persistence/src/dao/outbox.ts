/*
 * Stores texts that wait to be sent, one outbox row per id, with their attempts, next time and
 * first number. A text enters through enqueueOutbox, is offered by dueOutbox once its time has
 * come, and is then postponed, removed or failed by its caller. Rows on their way to an OutboxItem
 * pass through one reader, which decodes the payload and deletes what it can't decode. Each
 * database access goes through dbWrite, reads included.
 */
import {
  LONGEST_WAIT_MS,
  type OutboxHoldInfo,
  type OutboxItem,
  type OutboxPayload,
} from '@quorl/app-core/domains/message/chat/outbox'
import type { DbWrite, DesktopDatabase } from '../database/index.ts'

export interface OutboxDaoPorts {
  dbWrite: DbWrite
  serverTimeNow(): number
  /**
   * Null means that the payload is unreadable, which costs the row its place in the queue.
   */
  decodeOutboxPayload(raw: unknown): OutboxPayload | null
}

interface HoldRow {
  retry: number
  created_at: number
  sent_seq: number | null
}

interface OutboxRow extends HoldRow {
  id: string
  conv_id: string
  payload: unknown
  next_at: number
}

/**
 * Leaves sentSeq out altogether when no number is stored, since spreading false adds nothing. The
 * test is against null, so a number of 0 would be kept.
 */
const holdInfoOf = ({ retry, created_at, sent_seq }: HoldRow): OutboxHoldInfo => ({
  retry,
  createdAt: created_at,
  ...(sent_seq !== null && { sentSeq: sent_seq }),
})

export function createOutboxDao({ dbWrite, serverTimeNow, decodeOutboxPayload }: OutboxDaoPorts) {
  // Runs one statement and drops its result, so a caller doesn't learn whether a row matched. The
  // values are bound in the order of the question marks.
  const change = async (db: DesktopDatabase, sql: string, ...values: (string | number)[]) => {
    await dbWrite(() => db.runAsync(sql, ...values))
  }

  const removeOutbox = (db: DesktopDatabase, id: string): Promise<void> =>
    change(db, 'DELETE FROM outbox WHERE id = ?', id)

  async function outboxHoldInfoOf(db: DesktopDatabase, id: string): Promise<OutboxHoldInfo | null> {
    const row = await dbWrite(() =>
      db.getFirstAsync<HoldRow>('SELECT retry, created_at, sent_seq FROM outbox WHERE id = ?', id),
    )
    return row && holdInfoOf(row)
  }

  /** What can't be read can't be sent either, and is deleted. */
  async function readable(db: DesktopDatabase, rows: OutboxRow[]): Promise<OutboxItem[]> {
    const items: OutboxItem[] = []
    for (const row of rows) {
      const { id, conv_id, next_at } = row
      const payload = decodeOutboxPayload(row.payload)
      if (payload) {
        items.push({ id, convId: conv_id, payload, nextAt: next_at, ...holdInfoOf(row) })
      } else {
        console.warn(`[outbox] 丢弃坏载荷的行 id=${id}`)
        // The callers' reading dbWrite has settled before this loop starts, so the delete is a
        // dbWrite of its own and not nested in theirs.
        await removeOutbox(db, id)
      }
    }
    return items
  }

  return {
    removeOutbox,
    outboxHoldInfoOf,

    /** A text that is there already keeps its attempts, its first time and its number. */
    enqueueOutbox: (
      db: DesktopDatabase,
      item: { id: string; convId: string; payload: string; nextAt: number },
    ): Promise<void> =>
      change(
        db,
        `INSERT INTO outbox (id, conv_id, payload, retry, next_at, created_at)
         VALUES (?, ?, ?, 0, ?, ?)
         ON CONFLICT (id) DO UPDATE SET
           conv_id = excluded.conv_id, payload = excluded.payload, next_at = excluded.next_at`,
        item.id,
        item.convId,
        item.payload,
        item.nextAt,
        serverTimeNow(),
      ),

    // Counts an attempt and sets the next time in one statement, so that the two can't come apart.
    bumpOutbox: (db: DesktopDatabase, id: string, nextAt: number): Promise<void> =>
      change(db, 'UPDATE outbox SET retry = retry + 1, next_at = ? WHERE id = ?', nextAt, id),

    // Moves the time without counting an attempt, unlike bumpOutbox.
    holdOutbox: (db: DesktopDatabase, id: string, nextAt: number): Promise<void> =>
      change(db, 'UPDATE outbox SET next_at = ? WHERE id = ?', nextAt, id),

    // A next_at of 0 meets the condition next_at <= now in dueOutbox at any time from 0 on, so the
    // whole conversation is due at once.
    markConvOutboxDue: (db: DesktopDatabase, convId: string): Promise<void> =>
      change(db, 'UPDATE outbox SET next_at = 0 WHERE conv_id = ?', convId),

    // The first number wins: with 7 stored, a later 8 matches no row. An id that isn't queued is
    // ignored in the same way.
    rememberOutboxSeq: (db: DesktopDatabase, id: string, seq: number): Promise<void> =>
      change(db, 'UPDATE outbox SET sent_seq = ? WHERE id = ? AND sent_seq IS NULL', seq, id),

    // Null says that the id isn't queued, which differs from 0, queued but not yet tried.
    async outboxRetryOf(db: DesktopDatabase, id: string): Promise<number | null> {
      const info = await outboxHoldInfoOf(db, id)
      return info?.retry ?? null
    },

    /**
     * Empties the queue. Its messages fail, and so do the others that are named, if they are still
     * being sent. Answers the former with the numbers under which they were tried, which they keep.
     */
    failQueuedMessages: (
      db: DesktopDatabase,
      reason: string,
      others: readonly string[],
    ): Promise<Map<string, number | undefined>> =>
      dbWrite(async () => {
        const failed = new Map<string, number | undefined>()
        // One transaction holds the three steps, so a failure leaves both messages and queue as
        // they were. The order matters: the first update joins the outbox for its numbers and must
        // run before the delete.
        await db.withTransactionAsync(async () => {
          // The message's own number comes before that of the outbox: 5 and 8 give 5, none and 7
          // give 7. Queued messages that have failed before are matched too and get the new
          // reason, but one with another status, such as 'sent', is left alone.
          const rows = await db.getAllAsync<{ id: string; sent_seq: number | null }>(
            `UPDATE message SET status = 'failed', error = ?,
               sent_seq = coalesce(message.sent_seq, outbox.sent_seq)
             FROM outbox
             WHERE outbox.id = message.id AND from_me = 1 AND status IN ('sending', 'failed')
             RETURNING id, sent_seq`,
            reason,
          )
          for (const { id, sent_seq } of rows) failed.set(id, sent_seq ?? undefined)
          // The named ids travel as one JSON parameter, so their count doesn't change the SQL, and
          // an empty list matches nothing. Messages that the first update has failed no longer
          // have the status 'sending' and are passed over here.
          await db.runAsync(
            `UPDATE message SET status = 'failed', error = ?
             WHERE id IN (SELECT value FROM json_each(?)) AND from_me = 1 AND status = 'sending'`,
            reason,
            JSON.stringify(others),
          )
          // Clears rows whose message was not matched above as well.
          await db.runAsync('DELETE FROM outbox')
        })
        return failed
      }),

    async outboxIds(db: DesktopDatabase): Promise<Set<string>> {
      const rows = await dbWrite(() => db.getAllAsync<{ id: string }>('SELECT id FROM outbox'))
      return new Set(rows.map(({ id }) => id))
    },

    /** Those that are due or named, the oldest first. */
    async dueOutbox(
      db: DesktopDatabase,
      now: number,
      early: ReadonlySet<string> = new Set(),
    ): Promise<OutboxItem[]> {
      // A time further ahead than LONGEST_WAIT_MS counts as due too; otherwise a row stamped by a
      // clock that ran fast would wait until that time came. Sorting by created_at lets a text
      // that is queued again keep its place, since enqueueOutbox doesn't touch that column on
      // conflict.
      const rows = await dbWrite(() =>
        db.getAllAsync<OutboxRow>(
          `SELECT * FROM outbox
           WHERE next_at <= ? OR next_at > ? OR id IN (SELECT value FROM json_each(?))
           ORDER BY created_at`,
          now,
          now + LONGEST_WAIT_MS,
          JSON.stringify([...early]),
        ),
      )
      return readable(db, rows)
    },

    /** The text of the same conversation that was queued last before this one. */
    async outboxRowBefore(db: DesktopDatabase, id: string): Promise<OutboxItem | null> {
      // Joins the row with the others of its conversation and takes the nearest smaller rowid.
      // Queueing a text again updates its row in place, so its rowid, and with it this order,
      // stays the same.
      const rows = await dbWrite(() =>
        db.getAllAsync<OutboxRow>(
          `SELECT earlier.* FROM outbox own JOIN outbox earlier USING (conv_id)
           WHERE own.id = ? AND earlier.rowid < own.rowid ORDER BY earlier.rowid DESC LIMIT 1`,
          id,
        ),
      )
      // The list is empty if the id isn't queued or nothing stands before it; the default turns
      // that into null.
      const [item = null] = await readable(db, rows)
      return item
    },
  }
}
