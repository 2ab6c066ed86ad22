import { createSerialQueue, didKey, messageOf, type SerialQueue } from '../../../../lib/index.ts'
import type { JournalEntry } from '../dependencies.ts'
import {
  EMPTY_EXCLUSION_STATE,
  type ExclusionState,
  normalizeAndCap,
  noteAccepted,
  noteLost,
  noteRejected,
  type ReceiptCache,
} from './exclusions.ts'
import type { Exclusions } from './receipt-body.ts'

export type ReceiptKind = 'delivered' | 'read'

/** The account's database as the ledger uses it. */
export interface ReceiptDatabase {
  loadExclusionStates(peerHex: string): Promise<Record<string, ExclusionState>>
  saveExclusionState(peerHex: string, deviceHex: string, state: ExclusionState): Promise<void>
  noteRefused(peerHex: string, deviceHex: string, seq: number): Promise<void>
  isRefused(peerHex: string, deviceHex: string, seq: number): Promise<boolean>
  listPendingByPeer(
    peerDid: string,
  ): Promise<Pick<JournalEntry, 'id' | 'deviceHex' | 'seq' | 'plaintext'>[]>
  /** Those of the ids that the peer's conversation shows, other than as placeholders. */
  existingMessageIds(ids: readonly string[], peerDid: string): Promise<string[]>
  loadReceiptCache(
    peerHex: string,
    ackDevHex: string,
    kind: ReceiptKind,
  ): Promise<ReceiptCache | undefined>
  saveReceiptCache(
    peerHex: string,
    ackDevHex: string,
    kind: ReceiptKind,
    cache: ReceiptCache,
  ): Promise<void>
}

export interface ReceiptLedgerPorts {
  /** Null while no account's database is open, or another one is about to be. */
  accountDidHex(): string | null
  open(): ReceiptDatabase | null
}

interface PeerRecord {
  readonly inTurn: SerialQueue
  states?: Record<string, ExclusionState>
}

const isSame = (a: ExclusionState, b: ExclusionState): boolean =>
  JSON.stringify([a.ranges, a.open]) === JSON.stringify([b.ranges, b.open])

export type ReceiptLedger = ReturnType<typeof createReceiptLedger>

/**
 * A receipt confirms all messages up to a number. The ledger keeps what has to be left out, so that
 * nobody is told that a message arrived which was refused.
 */
export function createReceiptLedger({ accountDidHex, open }: ReceiptLedgerPorts) {
  const peers = new Map<string, PeerRecord>()

  /** The work on one peer's record, one piece at a time. */
  async function withStates<T>(
    peerDid: string,
    work: (states: Record<string, ExclusionState>, database: ReceiptDatabase) => Promise<T>,
  ): Promise<T> {
    const account = accountDidHex()
    const database = open()
    if (!account || !database) {
      throw new Error('account library not open: receipt exclusions unavailable')
    }
    const peerHex = didKey(peerDid)
    const key = `${account}|${peerHex}`
    const record: PeerRecord = peers.get(key) ?? { inTurn: createSerialQueue() }
    peers.set(key, record)
    return record.inTurn(async () => {
      record.states ??= await database.loadExclusionStates(peerHex)
      return work(record.states, database)
    })
  }

  const update = (
    peerDid: string,
    deviceHex: string,
    change: (state: ExclusionState) => ExclusionState,
  ): Promise<void> =>
    withStates(peerDid, async (states, database) => {
      const device = deviceHex.toLowerCase()
      const before = states[device] ?? EMPTY_EXCLUSION_STATE
      const next = change(before)
      if (isSame(before, next)) return
      await database.saveExclusionState(didKey(peerDid), device, next)
      states[device] = next
    })

  return {
    async recordRejected(peerDid: string, deviceHex: string, seq: number): Promise<void> {
      await update(peerDid, deviceHex, (state) => noteRejected(state, seq))
      await open()?.noteRefused(didKey(peerDid), deviceHex.toLowerCase(), seq)
    },

    /** Unlike the ranges, this says nothing of messages between two refused ones, which may still come. */
    wasRejected: async (peerDid: string, deviceHex: string, seq: number): Promise<boolean> =>
      (await open()?.isRefused(didKey(peerDid), deviceHex.toLowerCase(), seq)) ?? false,

    /** For a message that was never shown, and is not waited for any more. */
    recordLost: (peerDid: string, deviceHex: string, seq: number): Promise<void> =>
      update(peerDid, deviceHex, (state) => noteLost(state, seq)),

    /** Without it receipts confirm too little, which harms nobody, so it never fails. */
    async recordAccepted(peerDid: string, deviceHex: string, seq: number): Promise<void> {
      try {
        await update(peerDid, deviceHex, (state) => noteAccepted(state, seq))
      } catch (error) {
        console.warn('[receipt-exclusion] 记「收下」失败(只会少报,不影响消息):', messageOf(error))
      }
    },

    /**
     * What the next receipt for the peer must leave out, by sending device. A message that has not
     * opened has arrived, but nobody can have read it.
     */
    exclusionsFor: (peerDid: string, kind: ReceiptKind): Promise<Exclusions> =>
      withStates(peerDid, async (states, database) => {
        const excluded = new Map(
          Object.entries(states).map(([device, { ranges }]) => [device, ranges]),
        )
        const rows = await database.listPendingByPeer(peerDid)
        const waiting = rows.filter(({ plaintext }) => plaintext || kind === 'read')
        const shown = new Set(
          await database.existingMessageIds(
            waiting.map(({ id }) => id),
            peerDid,
          ),
        )
        for (const { id, deviceHex, seq } of waiting) {
          if (shown.has(id)) continue
          const device = deviceHex.toLowerCase()
          excluded.set(device, [...(excluded.get(device) ?? []), [seq, seq]])
        }
        return Object.fromEntries(
          [...excluded]
            .filter(([, ranges]) => ranges.length > 0)
            .map(([device, ranges]) => [device, normalizeAndCap(ranges)]),
        )
      }),

    receiptCacheFor: async (
      peerDid: string,
      ackDevHex: string,
      kind: ReceiptKind,
    ): Promise<ReceiptCache | undefined> =>
      open()?.loadReceiptCache(didKey(peerDid), ackDevHex, kind),

    async storeReceiptCache(
      peerDid: string,
      ackDevHex: string,
      kind: ReceiptKind,
      cache: ReceiptCache,
    ): Promise<void> {
      const database = open()
      if (!database) throw new Error('account library not open: cannot store receipt cache')
      await database.saveReceiptCache(didKey(peerDid), ackDevHex, kind, cache)
    },
  }
}
