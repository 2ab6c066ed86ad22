/*
 * Checks the journal of received messages against a real test database, with a counter as clock.
 * Entries are built from a sequence number, journalled or put, sent again in changed form, and
 * then listed to see which fields gave way and which stayed. Two accounts that use the same device
 * id show how rows are kept apart. The last test reads the message and conversation tables instead
 * of the journal.
 */
import type { JournalEntry } from '@quorl/app-core/domains/message/chat/receive'
import { expect, it } from 'vitest'
import type { DesktopDatabase } from '../database/index.ts'
import { currentDatabase, dbWrite } from '../testing/database.ts'
import { createPendingInboundDao } from './pending-inbound.ts'

const ALICE = 'a11ce'.padStart(32, '0')
const MALLORY = 'baad'.padStart(32, '0')
const DEVICE = 'd1'.repeat(16)

let now = 0
const journal = createPendingInboundDao({
  dbWrite,
  serverTimeNow: () => ++now,
  // 'crypto' is the one reason that raises the number of tries here.
  isCountable: (reason) => reason === 'crypto',
})

/**
 * The id is made of device and number and leaves the sender out, so entries of two senders can
 * collide on it.
 */
const entry = (seq: number, fields: Partial<JournalEntry> = {}): JournalEntry => ({
  id: `${DEVICE}:${seq}`,
  peerDid: `did:vq:${ALICE}`,
  senderHex: ALICE,
  deviceHex: DEVICE,
  seq,
  messageType: 0,
  wire: new Uint8Array([seq]),
  plaintext: null,
  reason: 'crypto',
  gen: 3,
  ...fields,
})

const plaintext = new Uint8Array([104, 105])

/**
 * Sets the clock back first, so a batch that isn't empty is stamped with 1.
 */
async function scene(...entries: JournalEntry[]) {
  now = 0
  const db = await currentDatabase()
  await journal.journalBatch(db, entries)
  return db
}

const listed = (db: DesktopDatabase) => journal.listPendingByDevice(db, ALICE, DEVICE)

it('keeps a plaintext, and everything else that the first copy brought', async () => {
  // 10 goes in before 2, while the lists below give 2 first: the order is that of the numbers, not
  // of arrival.
  const db = await scene(entry(10), entry(2, { plaintext, reason: null }))
  // The second copies differ in reason, gen, type and wire. Type and wire are taken over; gen
  // stays 3 and firstSeen stays 1. The reason changes for 10 alone, since 2 has its plaintext.
  const again = [2, 10].map((seq) =>
    entry(seq, { reason: 'no-session', gen: 4, messageType: 5, wire: new Uint8Array([99]) }),
  )
  expect(await journal.journalBatch(db, again)).toEqual([])
  const common = {
    messageType: 5,
    wire: new Uint8Array([99]),
    tries: 0,
    firstSeen: 1,
    lastTry: null,
  }
  expect(await listed(db)).toStrictEqual([
    { ...entry(2), ...common, plaintext, reason: null },
    { ...entry(10), ...common, reason: 'no-session' },
  ])
  // A plaintext that arrives later fills the gap and clears the reason.
  await journal.journalBatch(db, [entry(10, { plaintext, reason: null })])
  expect(await journal.listPendingByPeer(db, `did:vq:${ALICE}`)).toMatchObject([
    { seq: 2 },
    { seq: 10, plaintext, reason: null },
  ])
})

it('remembers why a message did not open when it comes again', async () => {
  const db = await scene(entry(1, { reason: 'hopeless' }))
  const wire = new Uint8Array([99])
  expect(await journal.putPending(db, entry(1, { wire }))).toBe(true)
  // The entry brings 'crypto' and gen 3, but putPending overrides both, so a new row starts with
  // no reason and gen -1.
  await journal.putPending(db, entry(2))
  expect(await listed(db)).toMatchObject([
    { wire, reason: 'hopeless', gen: 3 },
    { seq: 2, reason: null, gen: -1 },
  ])
})

it('never lets one account write over the message of another', async () => {
  const db = await scene(entry(1))
  // Same id as the first entry, but from another sender. It is reported as taken, the rest of the
  // batch is still written, and the stored row doesn't change.
  const forged = entry(1, { senderHex: MALLORY, peerDid: `did:vq:${MALLORY}` })
  expect(await journal.journalBatch(db, [forged, entry(2)])).toEqual([forged.id])
  expect(await journal.putPending(db, forged)).toBe(false)
  expect(await listed(db)).toMatchObject([entry(1), entry(2)])
})

it('writes all of a batch or nothing', async () => {
  const db = await scene()
  const broken = entry(2, { seq: Number.NaN }) // stored as null, which the table refuses
  await expect(journal.journalBatch(db, [entry(1), broken])).rejects.toThrow('NOT NULL')
  // The first entry was valid and had been written before the second failed; the rollback takes it
  // out again.
  expect(await journal.countPendingByDevice(db, ALICE, DEVICE)).toBe(0)
})

it('counts the failures that tell something', async () => {
  const db = await scene(entry(1), entry(2, { plaintext, reason: null }))
  const [sealed, opened] = [entry(1).id, entry(2).id]
  // The clock stands at 1 after the scene, and each call moves it on. For the sealed entry
  // 'crypto' counts at 2, 'storage' replaces the reason at 3 without counting, and the merge
  // failure at 4 matches no row, as there is no plaintext. The opened entry counts at 5 and at 6.
  // That gives tries 1 and 2, with lastTry 3 and 6.
  await journal.notePendingFailure(db, sealed, 'crypto')
  await journal.notePendingFailure(db, sealed, 'storage')
  await journal.notePendingMergeFailure(db, sealed)
  await journal.notePendingMergeFailure(db, opened)
  await journal.notePendingTry(db, opened)
  expect(await listed(db)).toMatchObject([
    { tries: 1, reason: 'storage', lastTry: 3 },
    { tries: 2, reason: null, lastTry: 6 },
  ])
  // An id that isn't stored is passed over without an error.
  await journal.deletePendingMany(db, [sealed, 'unknown'])
  await journal.removePending(db, opened)
  expect(await listed(db)).toEqual([])
})

it('knows which messages are on the timeline of their peer', async () => {
  const db = await scene()
  await db.execAsync(`
    INSERT INTO conversation (id, kind, peer_did, updated_at)
    VALUES ('c1', 'direct', 'did:vq:${ALICE}', 0), ('c2', 'direct', 'did:vq:${MALLORY}', 0);
    INSERT INTO message (id, conv_id, undecryptable, ts, created_at)
    VALUES ('readable', 'c1', 0, 0, 0), ('placeholder', 'c1', 1, 0, 0), ('forged', 'c2', 0, 0, 0)`)
  const ids = ['readable', 'placeholder', 'forged', 'unknown']
  // The key is in upper case and still matches. 'placeholder' is undecryptable, 'forged' belongs
  // to the other peer, and 'unknown' has no message.
  expect(await journal.existingMessageIds(db, ids, `did:vq:${ALICE.toUpperCase()}`)).toEqual([
    'readable',
  ])
  // Without a key the peer doesn't matter. The query promises no order, hence the sort.
  expect((await journal.existingMessageIds(db, ids)).sort()).toEqual(['forged', 'readable'])
})
