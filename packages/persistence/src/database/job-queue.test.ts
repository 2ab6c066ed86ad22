/*
 * Checks the job queue's warnings about slow jobs under a clock set by hand, and its shared
 * commits on a real database whose transactions are counted.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { currentDatabase } from '../testing/database.ts'
import { createJobQueue } from './job-queue.ts'

it.each([
  ['ran long', 0, 1200, '[db-slow] run=1200ms wait=0ms owner=peer'],
  ['waited long', 3100, 1, '[db-slow] run=1ms wait=3100ms owner=peer'],
  ['did neither', 2000, 900, undefined],
])('tells of a job that %s', async (_, wait, run, warning) => {
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  const warnings = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => {
    clock.mockRestore()
    warnings.mockRestore()
  })
  const dbWrite = createJobQueue()
  const lasting = (ms: number) => async () => {
    now += ms
  }

  // The first job moves the clock by `wait` while the second one queues, then the second by `run`.
  await Promise.all([dbWrite(lasting(wait)), dbWrite(lasting(run), 'did:vq:a11ce')])
  // The first job has no owner and may warn too, as with 3100 ms of its own, so only lines ending
  // in 'peer' count.
  const told = warnings.mock.calls.flat().filter((text) => text.endsWith('peer'))
  expect(told).toEqual(warning ? [warning] : [])
})

describe('writes that follow each other', () => {
  async function scene() {
    const real = await currentDatabase()
    const withTransactionAsync = vi.fn(real.withTransactionAsync)
    const db = { ...real, withTransactionAsync }
    const dbWrite = createJobQueue()
    const insert = 'INSERT INTO sync_cursor (scope) VALUES (?)'
    return {
      transactions: () => withTransactionAsync.mock.calls.length,
      write: (scope: string) => dbWrite(() => db.runAsync(insert, scope), undefined, db),
      // Names no database to commit on, so it is a job of its own and ends the group before it.
      count: () => dbWrite(async () => (await db.getAllAsync('SELECT 1 FROM sync_cursor')).length),
    }
  }

  it('share a commit, a hundred at most, and pass no other job', async () => {
    const { write, count, transactions } = await scene()
    const counts: Promise<number>[] = []
    for (let row = 1; row <= 153; row++) {
      void write(`${row}`)
      if (row === 3) counts.push(count())
      for (let tick = 0; tick < 50; tick++) await undefined // whoever asks has work in between
    }
    expect(await Promise.all([...counts, count()])).toEqual([3, 153])
    // Rows 1 to 3 commit before the count, then 4 to 103 fill a group of a hundred, and 104 to 153
    // make the third.
    expect(transactions()).toBe(3)
  })

  it('are stored although one among them fails, which its caller alone is told', async () => {
    const { write, count } = await scene()
    // The second 'a' breaks the primary key and undoes the shared transaction; each write then
    // runs again alone.
    expect(await Promise.allSettled(['a', 'a', 'b'].map(write))).toMatchObject([
      { value: { changes: 1 } },
      { reason: { code: 'SQLITE_CONSTRAINT_PRIMARYKEY' } },
      { value: { changes: 1 } },
    ])
    expect(await count()).toBe(2)
  })
})
