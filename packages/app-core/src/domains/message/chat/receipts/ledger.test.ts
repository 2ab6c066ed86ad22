/*
 * Runs the receipt ledger on the persistence DAOs and a test database, to check that what is left
 * out of receipts agrees with what is stored. `ledger()` wires the database functions together,
 * and `restart()` creates a further ledger over them. The ledger keeps loaded states in memory, so
 * a fresh one shows what was really written.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import {
  createPendingInboundDao,
  createReceiptExclusionDao,
} from '../../../../../../persistence/src/dao/index.ts'
import { currentDatabase, dbWrite } from '../../../../../../persistence/src/testing/database.ts'
import { createReceiptLedger, type ReceiptDatabase } from './ledger.ts'

const PEER = `did:vq:${'ab'.repeat(16)}`
const D = 'dd'.repeat(16)

async function ledger() {
  const db = await currentDatabase()
  const rows = createReceiptExclusionDao({ dbWrite })
  const journal = createPendingInboundDao({
    dbWrite,
    serverTimeNow: () => 0,
    isCountable: () => false,
  })
  // Saving is a spy that still writes through, so a test can count the writes or make one fail.
  const database: ReceiptDatabase = {
    loadExclusionStates: (peer) => rows.loadExclusionStates(db, peer),
    saveExclusionState: vi.fn((peer, device, state) =>
      rows.saveExclusionState(db, peer, device, state),
    ),
    noteRefused: (...message) => rows.noteRefused(db, ...message),
    isRefused: (...message) => rows.isRefused(db, ...message),
    listPendingByPeer: (peerDid) => journal.listPendingByPeer(db, peerDid),
    existingMessageIds: (ids, peerDid) => journal.existingMessageIds(db, ids, peerDid),
    loadReceiptCache: (peer, device, kind) => rows.loadReceiptCache(db, peer, device, kind),
    saveReceiptCache: (peer, device, kind, cache) =>
      rows.saveReceiptCache(db, peer, device, kind, cache),
  }
  const ports = {
    accountDidHex: (): string | null => 'cc'.repeat(16),
    open: (): ReceiptDatabase | null => database,
  }
  // Each call starts with an empty map of peers, so its first use loads the states from the
  // database again.
  return { db, database, journal, ports, restart: () => createReceiptLedger(ports) }
}

it('never confirms what was refused, also after a restart', async () => {
  const { database, restart } = await ledger()
  const before = restart()
  // Accepting a number with nothing refused leaves the state as it was, and an unchanged state is
  // not written.
  await before.recordAccepted(PEER, D, 9)
  expect(database.saveExclusionState).not.toHaveBeenCalled()

  // Started together, the three still run one after another in the peer's queue: 10 opens a run,
  // 14 stretches it to 10–14, and the second 14 changes nothing. The upper-case device id must end
  // up under the same key as the lower-case one.
  await Promise.all([10, 14, 14].map((seq) => before.recordRejected(PEER, D.toUpperCase(), seq)))
  await before.recordAccepted(PEER, D, 12)
  const ranges = [
    [10, 11],
    [13, 14],
  ]
  expect(await before.exclusionsFor(PEER, 'delivered')).toEqual({ [D]: ranges })
  expect(await restart().exclusionsFor(PEER, 'delivered')).toEqual({ [D]: ranges })
  // Number 11 lies in a left-out range but was not refused itself. `wasRejected` asks for the
  // single message, so it may still be taken when it comes.
  const known = [10, 11, 14].map((seq) => restart().wasRejected(PEER, D, seq))
  expect(await Promise.all(known)).toEqual([true, false, true])
  // One write each for 10, the first 14 and the acceptance of 12.
  expect(database.saveExclusionState).toHaveBeenCalledTimes(3)
})

it('does not confirm a message that was opened, but is not shown yet', async () => {
  const { db, journal, restart } = await ledger()
  const entry = {
    peerDid: PEER,
    senderHex: PEER.slice(-32),
    deviceHex: D,
    messageType: 2,
    wire: new Uint8Array(),
    reason: null,
    gen: 0,
  }
  // Messages 7 and 8 have opened and 9 has not. An empty plaintext still counts as opened, because
  // only null stands for a body that did not open.
  await journal.journalBatch(
    db,
    [7, 8, 9].map((seq) => ({
      ...entry,
      id: `${D}:${seq}`,
      seq,
      plaintext: seq === 9 ? null : new Uint8Array(),
    })),
  )
  expect(await restart().exclusionsFor(PEER, 'delivered')).toEqual({ [D]: [[7, 8]] })
  // A read receipt also leaves out 9, which has arrived but cannot have been read.
  expect(await restart().exclusionsFor(PEER, 'read')).toEqual({ [D]: [[7, 9]] })

  // Once the conversation holds a message with the id of 7, that number no longer waits, though
  // its journal entry is still there.
  await db.execAsync(`
    INSERT INTO conversation (id, kind, peer_did, updated_at) VALUES ('c', 'direct', '${PEER}', 0);
    INSERT INTO message (id, conv_id, ts, created_at) VALUES ('${D}:7', 'c', 0, 0)`)
  expect(await restart().exclusionsFor(PEER, 'delivered')).toEqual({ [D]: [[8, 8]] })
})

it('keeps to what is stored when a write fails, and holds receipts back without a database', async () => {
  const warnings = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warnings.mockRestore())
  const { database, ports, restart } = await ledger()
  const receipts = restart()
  // The state in memory changes only after the write succeeds, so the failed refusal must not show
  // up in the exclusions afterwards.
  vi.mocked(database.saveExclusionState).mockRejectedValueOnce(new Error('disk full'))
  await expect(receipts.recordRejected(PEER, D, 3)).rejects.toThrow('disk full')
  expect(await receipts.exclusionsFor(PEER, 'delivered')).toEqual({})

  // No account is enough to hold receipts back, even though `open` still returns a database. The
  // ledger takes its ports when it is created, so the change needs a new one.
  ports.accountDidHex = () => null
  const closed = createReceiptLedger(ports)
  await expect(closed.exclusionsFor(PEER, 'delivered')).rejects.toThrow('account library not open')
  await closed.recordAccepted(PEER, D, 3)
  // Only the acceptance warns and carries on, since losing it makes receipts confirm less; the
  // failed refusal and the exclusions reject to their caller instead.
  expect(warnings).toHaveBeenCalledOnce()
})
