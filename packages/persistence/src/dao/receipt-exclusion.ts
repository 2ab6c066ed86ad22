/*
 * Stores which sequence numbers were refused, as ranges per device and as a bounded list of single
 * numbers, and caches the last receipt of each device by kind. Lists and maps are kept as JSON
 * text, so the loaders parse and check them before use and treat what doesn't fit as not stored.
 * The range and cache methods lower the case of the ids they use as keys, so saving and loading
 * meet on the same row. Single refused numbers live in sync_cursor under a scope built from peer
 * and device.
 */
import type {
  ExclusionState,
  ReceiptCache,
  ReceiptKind,
  SeqRange,
} from '@quorl/app-core/domains/message/chat/receipts'
import { parseJson } from '@quorl/app-core/lib'
import type { DbWrite, DesktopDatabase } from '../database/index.ts'
import { upsert } from './upsert.ts'

/**
 * Number.isFinite doesn't convert, so [1,"2"] fails, as do [1] and [1,2,3]. Whether the first
 * number is the smaller isn't checked.
 */
const isRange = (value: unknown): value is SeqRange =>
  Array.isArray(value) && value.length === 2 && value.every(Number.isFinite)

/** One bad range makes the whole list worthless: a receipt would confirm what was refused. */
const rangesOf = (value: unknown): SeqRange[] | null =>
  Array.isArray(value) && value.every(isRange) ? value : null

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/**
 * Gives undefined as soon as one device has a bad list, so a partial set of exclusions never gets
 * out. An empty object is valid and means no exclusions. Device ids are lowered here, on reading:
 * a stored D2 comes back as d2.
 */
function exclusionsOf(value: unknown): Record<string, SeqRange[]> | undefined {
  if (!isObject(value)) return
  const exclusions: Record<string, SeqRange[]> = {}
  for (const [device, stored] of Object.entries(value)) {
    const ranges = rangesOf(stored)
    if (!ranges) return
    exclusions[device.toLowerCase()] = ranges
  }
  return exclusions
}

/**
 * An empty object passes. Null and arrays don't.
 */
const isWatermarks = (value: unknown): value is Record<string, number> =>
  isObject(value) && Object.values(value).every(Number.isFinite)

/** Only the newest can come again: many more than one batch brings. */
const MAX_REFUSED = 500

/**
 * noteRefused writes under this scope and isRefused looks it up, so both have to build it here in
 * the same way.
 */
const refusedBy = (peerHex: string, senderDev: string): string => `refused:${peerHex}:${senderDev}`

export function createReceiptExclusionDao({ dbWrite }: { dbWrite: DbWrite }) {
  return {
    async loadExclusionStates(
      db: DesktopDatabase,
      peerHex: string,
    ): Promise<Record<string, ExclusionState>> {
      const rows = await dbWrite(() =>
        db.getAllAsync<{ sender_dev: string; ranges: string; open: number }>(
          'SELECT sender_dev, ranges, open FROM receipt_exclusion WHERE peer_hex = ?',
          peerHex.toLowerCase(),
        ),
      )
      const states: Record<string, ExclusionState> = {}
      for (const { sender_dev, ranges: stored, open } of rows) {
        // Unparsable text and a wrong shape end alike: the device gets a warning and no entry in
        // the result, while the other devices are still loaded.
        const ranges = rangesOf(parseJson(stored))
        if (ranges) states[sender_dev.toLowerCase()] = { ranges, open: open !== 0 }
        else {
          console.warn('[receipt-exclusion] 区间 JSON 损坏,按无记录处理', sender_dev.slice(0, 8))
        }
      }
      return states
    },

    async saveExclusionState(
      db: DesktopDatabase,
      peerHex: string,
      senderDev: string,
      { ranges, open }: ExclusionState,
    ): Promise<void> {
      // The key columns decide which row is replaced, so a device has one state per peer, the one
      // saved last.
      const target = { table: 'receipt_exclusion', key: ['peer_hex', 'sender_dev'] }
      const row = {
        peer_hex: peerHex.toLowerCase(),
        sender_dev: senderDev.toLowerCase(),
        ranges: JSON.stringify(ranges),
        open: Number(open),
      }
      await dbWrite(() => upsert(db, target, row))
    },

    async noteRefused(
      db: DesktopDatabase,
      peerHex: string,
      senderDev: string,
      seq: number,
    ): Promise<void> {
      // The first number for a scope creates a list of one. Later ones are appended at '$[#]', the
      // end of the array, and the list is then sorted downwards and cut: [9,7] and 8 give [9,8,7].
      // Once MAX_REFUSED numbers are held, the smallest drops out, even if it is the one just
      // added. Doing this in one statement leaves no gap between reading and writing the list.
      const sql = `INSERT INTO sync_cursor (scope, cursor, updated_at) VALUES (?, json_array(?), 0)
        ON CONFLICT (scope) DO UPDATE SET cursor = (
          SELECT json_group_array(value) FROM (
            SELECT value FROM json_each(json_insert(sync_cursor.cursor, '$[#]', ?))
            ORDER BY value DESC LIMIT ${MAX_REFUSED}
          )
        )`
      // The number is bound twice, once for the new list and once for the append.
      await dbWrite(() => db.runAsync(sql, refusedBy(peerHex, senderDev), seq, seq))
    },

    isRefused: (
      db: DesktopDatabase,
      peerHex: string,
      senderDev: string,
      seq: number,
    ): Promise<boolean> =>
      dbWrite(async () => {
        // json_each turns the stored list into rows, one of which has to equal the number. A scope
        // without a list yields no row, and so false.
        const sql = 'SELECT 1 FROM sync_cursor JOIN json_each(cursor) WHERE scope = ? AND value = ?'
        return (await db.getFirstAsync(sql, refusedBy(peerHex, senderDev), seq)) !== null
      }),

    async loadReceiptCache(
      db: DesktopDatabase,
      peerHex: string,
      ackDev: string,
      kind: ReceiptKind,
    ): Promise<ReceiptCache | undefined> {
      const row = await dbWrite(() =>
        db.getFirstAsync<{ w: string; exclusions: string }>(
          `SELECT w, exclusions FROM receipt_cache
           WHERE peer_hex = ? AND ack_dev = ? AND kind = ?`,
          peerHex.toLowerCase(),
          ackDev.toLowerCase(),
          kind,
        ),
      )
      // Never having cached a receipt is normal, so this gives no warning.
      if (!row) return
      const w = parseJson(row.w)
      const stored = parseJson(row.exclusions)
      // Null counts as damaged for the exclusions. A null w passes this test and is turned down by
      // isWatermarks below, without a warning.
      if (w === undefined || stored === undefined || stored === null) {
        console.warn('[receipt-cache] JSON 损坏,按无缓存处理')
        return
      }
      const exclusions = exclusionsOf(stored)
      // Both parts have to be valid. Otherwise the function ends without a value, just as if
      // nothing were cached.
      if (exclusions && isWatermarks(w)) return { w, exclusions }
    },

    async saveReceiptCache(
      db: DesktopDatabase,
      peerHex: string,
      ackDev: string,
      kind: ReceiptKind,
      { w, exclusions }: ReceiptCache,
    ): Promise<void> {
      // The kind is part of the key, so a 'read' receipt doesn't replace a 'delivered' one of the
      // same device.
      const target = { table: 'receipt_cache', key: ['peer_hex', 'ack_dev', 'kind'] }
      const row = {
        peer_hex: peerHex.toLowerCase(),
        ack_dev: ackDev.toLowerCase(),
        kind,
        w: JSON.stringify(w),
        exclusions: JSON.stringify(exclusions),
      }
      await dbWrite(() => upsert(db, target, row))
    },
  }
}
