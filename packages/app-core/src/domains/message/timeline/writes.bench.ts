/*
 * Compares flushing after each of 1,000 started writes with one flush after the last, while none
 * of the writes can end before the loop is over.
 */
import { type BenchRow, compare } from '../../../../../../tools/bench/compare.ts'
import { createWrites } from './writes.ts'

const ROWS = 1_000

/** The database has all rows at once, and only then. */
async function write(waiting: number): Promise<void> {
  const written = Promise.withResolvers<void>()
  const { start, flush } = createWrites(() => {})
  const waits: Promise<boolean>[] = []
  for (let row = 0; row < ROWS; row++) {
    start(row, () => written.promise)
    // With a waiting of 1 just row 999 flushes; with 1,000 it starts at row 0.
    if (row >= ROWS - waiting) waits.push(flush())
  }
  written.resolve()
  await Promise.all(waits)
}

export default async (): Promise<BenchRow[]> => [
  await compare({
    measured: '1,000 rows of which each is waited for, beside one wait for all',
    noticed: 'catching up',
    target: 100,
    run: () => write(ROWS),
    floor: () => write(1),
  }),
]
