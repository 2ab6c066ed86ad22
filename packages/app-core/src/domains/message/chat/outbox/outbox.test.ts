/*
 * Runs the outbox over a real queue table with fake timers, while an array of rows plays the
 * timeline. A test sends a text, reports its first attempt as failed and lets time pass; each
 * resend then queues the text again and fails it for the chosen reason, which drives the schedule
 * onwards. What was sent, with its time and number, and what was given up are collected for the
 * checks. Two runs over one database play a restart of the program.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createOutboxDao } from '../../../../../../persistence/src/dao/index.ts'
import type { DesktopDatabase } from '../../../../../../persistence/src/database/index.ts'
import { currentDatabase, dbWrite } from '../../../../../../persistence/src/testing/database.ts'
import { createOutbox, decodeOutboxPayload, type Outbox, type OutboxMessage } from './index.ts'

const START = Date.UTC(2026, 0, 1)
const MINUTE = 60_000

beforeEach(() => {
  vi.useFakeTimers({ now: START })
  // The database lets the event loop turn once it has been busy, for which the timers would not wait.
  const busy = vi.spyOn(performance, 'now').mockReturnValue(0)
  const spies = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')]
  for (const spy of spies) spy.mockImplementation(() => {})
  onTestFinished(() => {
    for (const spy of [...spies, busy]) spy.mockRestore()
    vi.useRealTimers()
  })
})

interface Row extends OutboxMessage {
  status: string
  mediaSendSeq?: number
}

/** One run of the program over a database; whatever is sent again fails for this reason. */
function run(db: DesktopDatabase, rows: Row[], reason = 'ERR_WAKU_TIMEOUT') {
  const dao = createOutboxDao({ dbWrite, serverTimeNow: Date.now, decodeOutboxPayload })
  const sends: { at: number; id: string; reuseSeq?: number }[] = []
  const failures: string[] = []
  // Read anew at each call, so a test can close the database, cut the connection or make attempts
  // break off while the outbox is running.
  const here = { db: db as DesktopDatabase | null, reason, breaksOff: false, connected: true }
  const message = (_: string, id: string) => rows.find((row) => row.id === id)
  // Changes the row object itself, so a test that holds the row sees its new status. For an
  // unknown id the fields go to an object that nobody keeps.
  const change = (id: string, fields: Partial<Row>) => Object.assign(message('', id) ?? {}, fields)

  const outbox = createOutbox<DesktopDatabase, Row>({
    serverTimeNow: Date.now,
    connected: () => here.connected,
    store: {
      current: () => here.db,
      enqueue: dao.enqueueOutbox,
      remove: dao.removeOutbox,
      rememberSeq: dao.rememberOutboxSeq,
      holdInfo: dao.outboxHoldInfoOf,
      hold: dao.holdOutbox,
      bump: dao.bumpOutbox,
      due: dao.dueOutbox,
      before: dao.outboxRowBefore,
      markConversationDue: dao.markConvOutboxDue,
      ids: dao.outboxIds,
    },
    messages: {
      conversations: () => [{ id: 'c', messages: rows }],
      conversationIdForGroup: () => 'c',
      markFailed(_, id, why) {
        change(id, { status: 'failed' })
        failures.push(why)
      },
      // Noted before it can break off, so attempts that throw count as sends too. Otherwise it
      // does what the timeline's own attempt does: it queues the text under the same id and
      // reports the failure.
      async resend({ convId, id, sentSeq: reuseSeq }) {
        sends.push({ at: Date.now() - START, id, reuseSeq })
        if (here.breaksOff) throw new Error('the timeline is not loaded')
        change(id, { status: 'sending' })
        outbox.enqueue(convId, id, message('', id)?.text ?? '')
        await outbox.fail(convId, id, here.reason)
      },
    },
    media: {
      isMediaPayload: (text) => text.startsWith('media:'),
      message,
      persistSequence: async () => {},
      applySequence: (_, id, seq) => change(id, { mediaSendSeq: seq }),
      inFlight: () => false,
      stopAll() {},
    },
  })
  onTestFinished(outbox.stop)
  return {
    outbox,
    here,
    sends,
    failures,
    /** The first attempt, which is the timeline's own. */
    async send(row: Row, seq?: number) {
      if (!rows.includes(row)) rows.push(row)
      outbox.enqueue('c', row.id, row.text)
      if (seq !== undefined) await outbox.rememberSeq(row.id, seq)
    },
  }
}

const text = (id = 'm1', words = 'hello'): Row => ({ id, text: words, status: 'sending' })

it('tries a text again and again under its first number, and then says that it failed', async () => {
  const db = await currentDatabase()
  const row = text()
  const { outbox, sends, failures, send } = run(db, [])
  await outbox.resume()
  await send(row, 7)
  // A later number does not replace the first: the resends below all carry 7.
  await outbox.rememberSeq(row.id, 8)
  await outbox.fail('c', row.id, 'ERR_WAKU_TIMEOUT')
  await vi.advanceTimersByTimeAsync(30 * MINUTE)

  // Seconds since the start, with waits of 1, 4, 15, 60 and 300 between them. When the fifth
  // resend fails too, the text is given up and its row leaves the queue; the rest of the 30
  // minutes shows that no sixth follows.
  expect(sends.map(({ at }) => at / 1000)).toEqual([1, 5, 20, 80, 380])
  expect(new Set(sends.map(({ reuseSeq }) => reuseSeq))).toEqual(new Set([7]))
  expect([failures, row.status]).toEqual([['ERR_WAKU_TIMEOUT'], 'failed'])
  expect(await db.getAllAsync('SELECT * FROM outbox')).toEqual([])
})

it.each([
  ['when it looks', () => vi.advanceTimersByTimeAsync(60_000)],
  ['when it is told', (outbox: Outbox) => outbox.sendCutOff()],
])('tries a text again %s, at the cost of none of its attempts', async (_, comeBack) => {
  const db = await currentDatabase()
  const { outbox, here, sends, send } = run(db, [])
  await outbox.resume()
  here.connected = false
  await send(text())
  await outbox.fail('c', 'm1', 'ERR_WAKU_CLOSED')
  await vi.advanceTimersByTimeAsync(90_000)
  const ownAttempts = sends.length

  here.connected = true
  await comeBack(outbox)
  expect(sends.slice(ownAttempts)).toHaveLength(1)
  // By the schedule above, four resends fall within the 90 seconds, at 1, 5, 20 and 80, so retry
  // is 5 and the next is due at 380. The additional send must leave both as they were.
  const own = { retry: ownAttempts + 1, next_at: START + 380_000 }
  expect(await db.getAllAsync('SELECT * FROM outbox')).toMatchObject([own])
})

it.each([8 * 60, 365 * 24 * 60])(
  'does not wait for a time that is over %i minutes away since the clock was corrected',
  async (minutes) => {
    const { outbox, sends, send } = run(await currentDatabase(), [])
    await outbox.resume()
    await send(text())
    await outbox.fail('c', 'm1', 'ERR_WAKU_TIMEOUT')
    // The failure made the text due one second after the start. With the clock set back by 8
    // hours, that moment lies 8 hours and a second ahead, yet the text must leave within three
    // seconds.
    vi.setSystemTime(START - minutes * MINUTE)
    await vi.advanceTimersByTimeAsync(3_000)
    expect(sends).toHaveLength(1)
  },
)

it('holds up no text for good behind one whose attempt breaks off', async () => {
  const { outbox, here, send } = run(await currentDatabase(), [])
  await outbox.resume()
  await send(text('m1'))
  await outbox.fail('c', 'm1', 'ERR_WAKU_TIMEOUT')
  here.breaksOff = true
  await send(text('m2'))
  // No time is advanced here, so m1 is tried before its second has passed. Its error reaches
  // whoever waits for m2's turn, instead of leaving them waiting.
  await expect(outbox.turnOf('c', 'm2')).rejects.toThrow('the timeline is not loaded')
})

it('keeps the number of a text that was on its way when the program ended', async () => {
  const db = await currentDatabase()
  const rows = [text(), text('m2', 'never queued')]
  const before = run(db, rows)
  await before.send(rows[0])
  before.outbox.stop()
  // The number arrives after the stop and must still reach the database, since the next run reads
  // it from there.
  await before.outbox.rememberSeq('m1', 7)

  await vi.advanceTimersByTimeAsync(MINUTE)
  const { outbox, sends } = run(db, rows)
  await outbox.resume()
  expect(before.sends).toEqual([])
  expect(sends).toMatchObject([{ id: 'm1', reuseSeq: 7 }])
  // m2 was marked as sending but had no row in the queue, so nothing would ever send it: resuming
  // marks it as failed.
  expect(rows.map(({ status }) => status)).toEqual(['sending', 'failed'])
})

it('leaves a text alone that is written while the queue is read', async () => {
  const row = text()
  const { outbox, send } = run(await currentDatabase(), [])
  // Not awaited, so the text is queued while resuming is under way. It must not be taken for one
  // that the queue has lost, as m2 was in the test before.
  const resuming = outbox.resume()
  await send(row)
  await resuming
  expect(row.status).toBe('sending')
})

it('lets nothing leave whose number it cannot store', async () => {
  const { outbox, here, send } = run(await currentDatabase(), [])
  await send(text())
  here.db = null
  await expect(outbox.rememberSeq('m1', 7)).rejects.toThrow('account library not open')

  // Queued with no database open, unlike m1, and for this one the same call must not reject.
  await send(text('m2'))
  await outbox.rememberSeq('m2', 8)
})

// The code is recognised inside a longer reason and in lower case, and the reason is passed on
// unchanged.
it.each(['403 ERR_DID_REVOKED: gone', 'err_call_not_allowed'])(
  'gives up at once after %s',
  async (reason) => {
    const row = text()
    const { outbox, sends, failures, send } = run(await currentDatabase(), [])
    await outbox.resume()
    await send(row)
    await outbox.fail('c', row.id, reason)
    await vi.advanceTimersByTimeAsync(MINUTE)
    expect([sends, failures]).toEqual([[], [reason]])
  },
)

const NO_KEY = 'ERR_GROUP_KEY_MISSING: 群钥未就绪'

it('holds a text for the key of its group: until it comes, or for half an hour', async () => {
  const row = text()
  const { outbox, sends, failures, send } = run(await currentDatabase(), [], NO_KEY)
  await outbox.resume()
  await send(row)
  await outbox.fail('c', row.id, NO_KEY)
  await vi.advanceTimersByTimeAsync(5_000)
  // Plays the arrival of the key; the group's id is looked up as conversation 'c'.
  await outbox.flushForGroup('g')
  expect(sends).toHaveLength(1)

  await vi.advanceTimersByTimeAsync(29 * MINUTE)
  // The usual five resends would be over after 380 seconds. More than 100 in about 29 minutes
  // means one at least every 18 seconds on average, so waiting for a key does not use up those
  // attempts.
  expect([sends.length > 100, failures]).toEqual([true, []])
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  // Half an hour has now passed, and the text fails with a reason of its own rather than that of
  // the last attempt.
  expect(failures).toEqual(['group key not ready after 30min wait'])
})

it('never sends a file, and leaves it the number that it has', async () => {
  const db = await currentDatabase()
  const file = text('f', 'media:{}')
  await run(db, []).send(file, 7)
  await vi.advanceTimersByTimeAsync(MINUTE)
  const { outbox, sends } = run(db, [file])
  await outbox.resume()
  expect(sends).toEqual([])
  // The number stood only in the queue's row. Resuming hands it to the message before the row
  // goes, so it is not lost with it.
  expect(file).toMatchObject({ status: 'failed', mediaSendSeq: 7 })
  expect(await db.getAllAsync('SELECT * FROM outbox')).toEqual([])
})

it('drops the texts of a conversation that was deleted', async () => {
  const db = await currentDatabase()
  // Due since time 0, so it would be sent at once if its conversation were still among those that
  // the timeline lists.
  await db.runAsync(
    `INSERT INTO outbox (id, conv_id, payload, next_at, created_at)
     VALUES ('m1', 'deleted', '{"msgId":"m1","text":"hello"}', 0, 0)`,
  )
  const { outbox, sends } = run(db, [])
  await outbox.resume()
  expect([sends, await db.getAllAsync('SELECT * FROM outbox')]).toEqual([[], []])
})
