/*
 * Runs the outbox queries against a real test database, with a counter as clock and a decoder that
 * refuses one payload. Each test queues rows through the DAO, moves them with its other methods
 * and then compares what comes back. The counter makes created_at predictable, since enqueueOutbox
 * reads the clock once per call.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { currentDatabase, dbWrite } from '../testing/database.ts'
import { createOutboxDao } from './outbox.ts'

let now = 0
const outbox = createOutboxDao({
  dbWrite,
  serverTimeNow: () => ++now,
  // The raw string 'damaged' stands for a row that can't be decoded; any other payload becomes the
  // text itself.
  decodeOutboxPayload: (raw) => (raw === 'damaged' ? null : { msgId: 'm', text: `${raw}` }),
})

const item = (id: string, payload = 'hello', nextAt = 10) => ({ id, convId: 'c1', payload, nextAt })

it('keeps what earlier attempts have told of a text that is queued again', async () => {
  const db = await currentDatabase()
  now = 0
  await outbox.enqueueOutbox(db, item('m1'))
  await outbox.bumpOutbox(db, 'm1', 20)
  await outbox.rememberOutboxSeq(db, 'm1', 7)
  await outbox.rememberOutboxSeq(db, 'm1', 8)
  // The clock gives 2 here, yet createdAt stays 1. The row also keeps retry 1 and the number 7, as
  // 8 came second; payload and nextAt are replaced.
  await outbox.enqueueOutbox(db, item('m1', 'edited', 30))

  expect(await outbox.outboxHoldInfoOf(db, 'm1')).toEqual({ retry: 1, createdAt: 1, sentSeq: 7 })
  expect(await outbox.outboxRetryOf(db, 'm2')).toBeNull()
  expect(await outbox.dueOutbox(db, 29)).toEqual([])
  expect(await outbox.dueOutbox(db, 30)).toStrictEqual([
    {
      id: 'm1',
      convId: 'c1',
      payload: { msgId: 'm', text: 'edited' },
      nextAt: 30,
      retry: 1,
      createdAt: 1,
      sentSeq: 7,
    },
  ])
})

it('gives the oldest texts that are due, and drops what it cannot read', async () => {
  const warnings = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warnings.mockRestore())
  const db = await currentDatabase()
  const idsDue = async (...when: [now: number, early?: ReadonlySet<string>]) =>
    (await outbox.dueOutbox(db, ...when)).map(({ id }) => id)
  for (const id of ['m0', 'm1', 'm2', 'm3']) {
    await outbox.enqueueOutbox(db, item(id, id === 'm1' ? 'damaged' : 'hello'))
  }
  await outbox.holdOutbox(db, 'm0', 99)
  // m0 is held until 99, and m1 is due but unreadable, so reading the queue deletes it with a
  // warning.
  expect(await idsDue(10)).toEqual(['m2', 'm3'])
  expect(warnings.mock.calls).toEqual([['[outbox] 丢弃坏载荷的行 id=m1']])
  // At 9 none of the rows, set for 10, is due yet. m3 comes because it is named; m1 is named too,
  // but its row is gone.
  expect(await idsDue(9, new Set(['m3', 'm1']))).toEqual(['m3'])
  await outbox.removeOutbox(db, 'm2')
  expect(await outbox.outboxIds(db)).toEqual(new Set(['m0', 'm3']))

  await outbox.markConvOutboxDue(db, 'c1')
  expect(await idsDue(0)).toEqual(['m0', 'm3'])
})

it('empties the queue, and each text keeps its first number', async () => {
  const db = await currentDatabase()
  await db.execAsync(`
    INSERT INTO conversation (id, kind, updated_at) VALUES ('c1', 'direct', 0);
    INSERT INTO message (id, conv_id, from_me, status, sent_seq, ts, created_at) VALUES
      ('m1', 'c1', 1, 'sending', NULL, 0, 0), ('m2', 'c1', 1, 'sending', 5, 0, 0),
      ('m3', 'c1', 1, 'sending', NULL, 0, 0), ('m4', 'c1', 1, 'sent', 6, 0, 0)`)
  for (const [id, seq] of [
    ['m1', 7],
    ['m2', 8],
  ] as const) {
    await outbox.enqueueOutbox(db, item(id))
    await outbox.rememberOutboxSeq(db, id, seq)
  }
  // m1 takes 7 from its outbox row, while m2 keeps the 5 that its message has already. m3 was
  // never queued and fails because it is named, so it is missing from the answer. m4 is named as
  // well, but is sent and stays so.
  const failed = await outbox.failQueuedMessages(db, 'ERR_STOPPED', ['m2', 'm3', 'm4'])
  expect([...failed]).toEqual([
    ['m1', 7],
    ['m2', 5],
  ])
  expect(await db.getAllAsync('SELECT status, error, sent_seq FROM message')).toEqual([
    { status: 'failed', error: 'ERR_STOPPED', sent_seq: 7 },
    { status: 'failed', error: 'ERR_STOPPED', sent_seq: 5 },
    { status: 'failed', error: 'ERR_STOPPED', sent_seq: null },
    { status: 'sent', error: null, sent_seq: 6 },
  ])
  expect((await outbox.outboxIds(db)).size).toBe(0)
})
