/*
 * Checks how refused ranges and cached receipts are stored and read back, against a real test
 * database. Some tests save through the DAO and load with ids in another case; the others insert
 * broken JSON directly and expect it to be treated as absent, with or without a warning.
 */
import type { ExclusionState } from '@quorl/app-core/domains/message/chat/receipts'
import { expect, it, onTestFinished, vi } from 'vitest'
import { currentDatabase, dbWrite } from '../testing/database.ts'
import { createReceiptExclusionDao } from './receipt-exclusion.ts'

const receipts = createReceiptExclusionDao({ dbWrite })

/**
 * Silences console.warn for one test and returns the spy, so that the calls can be examined.
 */
function quiet() {
  const warnings = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warnings.mockRestore())
  return warnings
}

it('keeps what was refused of each device, in whatever case it is asked for', async () => {
  const db = await currentDatabase()
  const state: ExclusionState = { ranges: [[1, 2]], open: false }
  await receipts.saveExclusionState(db, 'AB', 'D1', { ranges: [[1, 1]], open: true })
  // Lower case hits the row saved just before in upper case and replaces it, so one state comes
  // back.
  await receipts.saveExclusionState(db, 'ab', 'd1', state)
  expect(await receipts.loadExclusionStates(db, 'aB')).toEqual({ d1: state })
})

// In turn: too few numbers, a string among them, too many, no list, JSON cut short, and null.
it.each(['[[1]]', '[[1,"2"]]', '[[1,2,3]]', '{}', '[[1,2]', 'null'])(
  'takes ranges stored as %s for none',
  async (ranges) => {
    const warnings = quiet()
    const db = await currentDatabase()
    await db.runAsync("INSERT INTO receipt_exclusion VALUES ('ab', 'd1d1d1d1d1', ?, 0)", ranges)
    expect(await receipts.loadExclusionStates(db, 'ab')).toEqual({})
    // The stored id has ten characters; the warning shows the first eight.
    expect(warnings.mock.calls[0][1]).toBe('d1d1d1d1')
  },
)

it('keeps the last readable receipt of a device, by kind', async () => {
  const db = await currentDatabase()
  await receipts.saveReceiptCache(db, 'AB', 'D1', 'read', {
    w: { d2: 5 },
    exclusions: { D2: [[1, 3]] },
  })
  expect(await receipts.loadReceiptCache(db, 'ab', 'd1', 'read')).toEqual({
    w: { d2: 5 },
    exclusions: { d2: [[1, 3]] },
  })
  expect(await receipts.loadReceiptCache(db, 'ab', 'd1', 'delivered')).toBeUndefined()
})

// The last column tells whether a warning is due. Text that can't be parsed warns, and so does
// null for the exclusions. Null for w, or valid JSON of the wrong shape, is dropped silently.
it.each([
  ['{"d2":"5"}', '{}', false],
  ['null', '{}', false],
  ['{}', '[]', false],
  ['{}', '{"d2":[[1]]}', false],
  ['{}', 'null', true],
  ['{', '{}', true],
])('has no receipt where %s and %s are stored', async (w, exclusions, warned) => {
  const warnings = quiet()
  const db = await currentDatabase()
  await db.runAsync("INSERT INTO receipt_cache VALUES ('ab', 'd1', 'read', ?, ?)", w, exclusions)
  expect(await receipts.loadReceiptCache(db, 'ab', 'd1', 'read')).toBeUndefined()
  expect(warnings.mock.calls.length > 0).toBe(warned)
})
