/*
 * Holds received messages in pending_inbound until they are removed, along with what attempts to
 * open them have yielded. Entries come in through journalBatch, which may bring a plaintext or a
 * reason, or through putPending, which brings neither; both use one upsert that differs in the
 * columns it sets on conflict. The note methods then update tries, reason and gen, and the list
 * methods give the rows back in order of seq. Database work runs inside dbWrite, with an owner key
 * where the peer is known or the caller passes one.
 */
import type { JournalEntry, PendingInboundItem } from '@quorl/app-core/domains/message/chat/receive'
import { didKey } from '@quorl/app-core/lib'
import type { DbWrite, DesktopDatabase, SqlValue } from '../database/index.ts'

/** A received message that nobody has tried to open yet. */
export type PendingInboundMessage = Omit<JournalEntry, 'plaintext' | 'reason' | 'gen'>

export interface PendingInboundDaoPorts {
  dbWrite: DbWrite
  serverTimeNow(): number
  /** Whether a failure with this reason counts as a try. */
  isCountable(reason: string): boolean
}

interface PendingRow {
  id: string
  peer_did: string
  sender_hex: string
  device_hex: string
  seq: number
  message_type: number
  wire: Uint8Array
  tries: number
  first_seen: number
  last_try: number | null
  plaintext: Uint8Array | null
  reason: string | null
  gen: number
}

/**
 * Copies the bytes into plain Uint8Arrays, whatever subclass the driver hands out. A null
 * plaintext stays null, while an empty one is an object, thus truthy, and stays an empty array.
 */
const itemOf = (row: PendingRow): PendingInboundItem => ({
  id: row.id,
  peerDid: row.peer_did,
  senderHex: row.sender_hex,
  deviceHex: row.device_hex,
  seq: row.seq,
  messageType: row.message_type,
  wire: new Uint8Array(row.wire),
  tries: row.tries,
  firstSeen: row.first_seen,
  lastTry: row.last_try,
  plaintext: row.plaintext && new Uint8Array(row.plaintext),
  reason: row.reason,
  gen: row.gen,
})

/** Since any device id can be claimed, a row changes only for the account that it came from. */
const upsertThat = (alsoSets: readonly string[]) => `
  INSERT INTO pending_inbound
    (id, peer_did, sender_hex, device_hex, seq, message_type, wire, first_seen, plaintext, reason, gen)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET ${[
    'peer_did = excluded.peer_did, message_type = excluded.message_type, wire = excluded.wire',
    ...alsoSets,
  ]}
  WHERE sender_hex = excluded.sender_hex`

/** Leaves what earlier attempts have found out. */
const PUT = upsertThat([])

/** A plaintext stays once it is there: its key is spent. */
const JOURNAL = upsertThat([
  'plaintext = coalesce(plaintext, excluded.plaintext)',
  'reason = CASE WHEN coalesce(plaintext, excluded.plaintext) IS NULL THEN excluded.reason END',
])

/**
 * What putPending stores for a new row. On conflict PUT sets none of these columns, so a row that
 * exists keeps its own plaintext, reason and gen.
 */
const UNTRIED = { plaintext: null, reason: null, gen: -1 }

/** False where another account's message holds the id. */
async function write(db: DesktopDatabase, sql: string, entry: JournalEntry, now: number) {
  const { id, peerDid, senderHex, deviceHex, seq, messageType, wire } = entry
  // The order has to match the column list in upsertThat, with plaintext, reason and gen after
  // these. The time lands in first_seen, which no conflict clause sets, so the first arrival's
  // time stays.
  const values = [id, peerDid, senderHex, deviceHex, seq, messageType, wire, now]
  // A new row and an updated one both count as a change. Zero is left for the case where the id
  // exists and the WHERE of the upsert finds a different sender_hex.
  return (await db.runAsync(sql, ...values, entry.plaintext, entry.reason, entry.gen)).changes > 0
}

/**
 * Builds the owner key for queries that know the sender only by its hex.
 */
const didOf = (senderHex: string): string => `did:vq:${senderHex}`

/** The journal of messages that are received, but not yet on the timeline. */
export function createPendingInboundDao(ports: PendingInboundDaoPorts) {
  const { dbWrite, serverTimeNow, isCountable } = ports

  // The condition becomes part of the SQL text, so it must be a fixed string of this module; what
  // varies belongs in values.
  const list = (db: DesktopDatabase, where: string, values: SqlValue[], ownerKey: string) =>
    dbWrite(async () => {
      const sql = `SELECT * FROM pending_inbound WHERE ${where} ORDER BY seq`
      return (await db.getAllAsync<PendingRow>(sql, values)).map(itemOf)
    }, ownerKey)

  const change = async (
    db: DesktopDatabase,
    sql: string,
    values: SqlValue[],
    ownerKey?: string,
  ): Promise<void> => {
    await dbWrite(() => db.runAsync(sql, values), ownerKey)
  }

  return {
    /** All entries or none. Gives the ids that another account's messages hold already. */
    async journalBatch(db: DesktopDatabase, entries: readonly JournalEntry[]): Promise<string[]> {
      // Must come before the destructuring below, which would throw on an empty list.
      if (entries.length === 0) return []
      // Read once, so new rows of one batch share their first_seen.
      const now = serverTimeNow()
      const [{ peerDid }] = entries
      // The owner key is passed on only if it holds for the whole batch. With two peers among the
      // entries, dbWrite gets undefined instead.
      const shared = entries.every((entry) => entry.peerDid === peerDid)
      const taken: string[] = []
      await dbWrite(
        () =>
          db.withTransactionAsync(async () => {
            for (const entry of entries) {
              // An id held by another account is noted and the loop goes on, so it doesn't undo
              // the batch. An error thrown by the database does: the transaction rolls back and
              // the call rejects.
              if (!(await write(db, JOURNAL, entry, now))) taken.push(entry.id)
            }
          }),
        shared ? peerDid : undefined,
      )
      return taken
    },

    /** False where another account's message holds the id. */
    putPending: (db: DesktopDatabase, message: PendingInboundMessage): Promise<boolean> =>
      dbWrite(() => write(db, PUT, { ...message, ...UNTRIED }, serverTimeNow()), message.peerDid),

    listPendingByDevice: (
      db: DesktopDatabase,
      senderHex: string,
      deviceHex: string,
    ): Promise<PendingInboundItem[]> =>
      list(db, 'sender_hex = ? AND device_hex = ?', [senderHex, deviceHex], didOf(senderHex)),

    listPendingByPeer: (db: DesktopDatabase, peerDid: string): Promise<PendingInboundItem[]> =>
      list(db, 'peer_did = ?', [peerDid], peerDid),

    countPendingByDevice: (
      db: DesktopDatabase,
      senderHex: string,
      deviceHex: string,
    ): Promise<number> =>
      dbWrite(async () => {
        const sql = `SELECT count(*) AS count FROM pending_inbound
          WHERE sender_hex = ? AND device_hex = ?`
        return (await db.getFirstAsync<{ count: number }>(sql, senderHex, deviceHex))?.count ?? 0
      }, didOf(senderHex)),

    removePending: (db: DesktopDatabase, id: string) =>
      change(db, 'DELETE FROM pending_inbound WHERE id = ?', [id]),

    async deletePendingMany(db: DesktopDatabase, ids: readonly string[], key?: string) {
      // Nothing to delete, so no statement is run.
      if (ids.length === 0) return
      const sql = 'DELETE FROM pending_inbound WHERE id IN (SELECT value FROM json_each(?))'
      await change(db, sql, [JSON.stringify(ids)], key)
    },

    // Counts without asking isCountable and leaves the reason as it is.
    notePendingTry: (db: DesktopDatabase, id: string) =>
      change(db, 'UPDATE pending_inbound SET tries = tries + 1, last_try = ? WHERE id = ?', [
        serverTimeNow(),
        id,
      ]),

    // The boolean becomes 1 or 0, so a reason that isn't countable adds nothing to tries. Reason
    // and time are recorded either way.
    notePendingFailure: (db: DesktopDatabase, id: string, reason: string, key?: string) =>
      change(
        db,
        'UPDATE pending_inbound SET tries = tries + ?, reason = ?, last_try = ? WHERE id = ?',
        [Number(isCountable(reason)), reason, serverTimeNow(), id],
        key,
      ),

    // Applies to entries that are opened already; for one without plaintext it matches no row. The
    // reason isn't touched, so it stays null beside the plaintext.
    notePendingMergeFailure: (db: DesktopDatabase, id: string, key?: string) =>
      change(
        db,
        `UPDATE pending_inbound SET tries = tries + 1, last_try = ?
         WHERE id = ? AND plaintext IS NOT NULL`,
        [serverTimeNow(), id],
        key,
      ),

    // Puts gen back to -1, the value that a message has when putPending first stores it. Tries,
    // reason and plaintext stay.
    async notePendingShown(db: DesktopDatabase, ids: readonly string[]) {
      const sql = 'UPDATE pending_inbound SET gen = -1 WHERE id IN (SELECT value FROM json_each(?))'
      await change(db, sql, [JSON.stringify(ids)])
    },

    /**
     * Which of these messages are on the timeline, other than as placeholders. The key is the peer
     * that they are exchanged with: an equal id in another peer's conversation is another message.
     */
    async existingMessageIds(
      db: DesktopDatabase,
      ids: readonly string[],
      key?: string,
    ): Promise<string[]> {
      if (ids.length === 0) return []
      // Placeholders drop out here, through undecryptable = 0, so a message shown as one is still
      // reported as not existing. The join brings the peer of each message's conversation for the
      // check below.
      const rows = await dbWrite(
        () =>
          db.getAllAsync<{ id: string; peer_did: string | null }>(
            `SELECT m.id, c.peer_did FROM message m JOIN conversation c ON c.id = m.conv_id
             WHERE m.id IN (SELECT value FROM json_each(?)) AND m.undecryptable = 0`,
            JSON.stringify(ids),
          ),
        key,
      )
      // Compared here and not in the SQL, because both sides have to go through didKey first: a
      // did in upper case then matches one stored in lower case. Without a key, any conversation
      // will do.
      const isTheirs = (peerDid: string | null) => !key || didKey(peerDid ?? '') === didKey(key)
      return rows.filter((row) => isTheirs(row.peer_did)).map(({ id }) => id)
    },
  }
}
