import {
  createReceiptLedger,
  type ReceiptLedger,
} from '@quorl/app-core/domains/message/chat/receipts'
import { isCountable, type JournalStore } from '@quorl/app-core/domains/message/chat/receive'
import { createPendingInboundDao, createReceiptExclusionDao } from '@quorl/persistence/dao'
import type { AccountDb } from '@quorl/persistence/database'

export interface EngineStorage extends ReceiptLedger {
  /** Null while the account's database is not open. */
  openJournal(ownerDid?: string): JournalStore | null
}

/** What the engine keeps in the account's database beside the timeline. */
export function createEngineStorage(
  { dbWrite, getAccountDb, accountDbDidHex }: AccountDb,
  serverTimeNow: () => number,
): EngineStorage {
  const journal = createPendingInboundDao({ dbWrite, serverTimeNow, isCountable })
  const receipts = createReceiptExclusionDao({ dbWrite })

  function openJournal(ownerDid?: string): JournalStore | null {
    const db = getAccountDb(ownerDid)
    return (
      db && {
        existingMessageIds: (ids, peerDid) => journal.existingMessageIds(db, ids, peerDid),
        journalBatch: (entries) => journal.journalBatch(db, entries),
        listByPeer: (peerDid) => journal.listPendingByPeer(db, peerDid),
        listByDevice: (sender, device) => journal.listPendingByDevice(db, sender, device),
        deleteMany: (ids) => journal.deletePendingMany(db, ids),
        notePendingFailure: (...failure) => journal.notePendingFailure(db, ...failure),
        noteMergeFailure: (...failure) => journal.notePendingMergeFailure(db, ...failure),
        noteShown: (ids) => journal.notePendingShown(db, ids),
      }
    )
  }

  const ledger = createReceiptLedger({
    accountDidHex: accountDbDidHex,
    open() {
      const db = getAccountDb()
      const store = openJournal()
      if (!db || !store) return null
      return {
        existingMessageIds: store.existingMessageIds,
        listPendingByPeer: store.listByPeer,
        loadExclusionStates: (peer) => receipts.loadExclusionStates(db, peer),
        saveExclusionState: (...state) => receipts.saveExclusionState(db, ...state),
        noteRefused: (...message) => receipts.noteRefused(db, ...message),
        isRefused: (...message) => receipts.isRefused(db, ...message),
        loadReceiptCache: (...key) => receipts.loadReceiptCache(db, ...key),
        saveReceiptCache: (...cache) => receipts.saveReceiptCache(db, ...cache),
      }
    },
  })
  return { ...ledger, openJournal }
}
