/*
 * Checks the pure functions behind receipt exclusions: how refused numbers are joined into ranges,
 * how an acceptance splits them, and what a received receipt may confirm. Each case passes in a
 * whole state and compares the whole result, so no case depends on another.
 */
import { expect, it } from 'vitest'
import {
  type ExclusionState,
  normalizeAndCap,
  noteAccepted,
  noteRejected,
  resolveReceiptApply,
} from './exclusions.ts'
import type { SeqRange } from './receipt-body.ts'

// Ranges are inclusive, so 3 and 4 touch and join even when given out of order, while 2 and 4
// leave number 3 between them and stay apart.
it.each([
  [
    [
      [5, 6],
      [1, 3],
      [4, 4],
    ],
    [[1, 6]],
  ],
  [
    [
      [1, 2],
      [4, 5],
    ],
    [
      [1, 2],
      [4, 5],
    ],
  ],
] as [SeqRange[], SeqRange[]][])('joins ranges that touch: %j', (ranges, joined) =>
  expect(normalizeAndCap(ranges)).toEqual(joined),
)

// While the run is open, refusing 20 after 10 to 12 also covers 13 to 19, which have not arrived.
// A closed run gives 20 its own range, and 11 is already covered. Each refusal leaves the run
// open.
it.each([
  ['a run of refusals goes on', true, [[10, 12]], 20, [[10, 20]]],
  [
    'a refusal after an acceptance stands alone',
    false,
    [[10, 12]],
    20,
    [
      [10, 12],
      [20, 20],
    ],
  ],
  ['a late refusal before the run', true, [[10, 12]], 11, [[10, 12]]],
] as [string, boolean, SeqRange[], number, SeqRange[]][])('%s', (_, open, ranges, seq, after) =>
  expect(noteRejected({ ranges, open }, seq)).toEqual({ ranges: after, open: true }),
)

it('confirms what was accepted in the middle of refusals, and nothing else', () => {
  const ranges: SeqRange[] = [[10, 14]]
  expect(noteAccepted({ ranges, open: true }, 12)).toEqual({
    ranges: [
      [10, 11],
      [13, 14],
    ],
    open: false,
  })
  // Splitting a range of one number gives two halves whose start lies above their end, 10 to 9 and
  // 11 to 10, and both are dropped.
  expect(noteAccepted({ ranges: [[10, 10]], open: true }, 10)).toEqual({ ranges: [], open: false })
})

it('leaves out too much rather than too little when there are too many ranges', () => {
  let state: ExclusionState = { ranges: [], open: false }
  // Closing the run before each refusal keeps the numbers apart; left open, they would grow into
  // one range from 10 to 2550.
  for (let i = 1; i <= 255; i++) state = noteRejected({ ...state, open: false }, 10 * i)
  state = noteRejected({ ...state, open: false }, 2552)
  expect(state.ranges).toHaveLength(255)
  // The 256th range forces a merge at the smallest gap: 2 between 2550 and 2552, against 10
  // elsewhere. Number 2551 is then left out too, though it was not refused.
  expect(state.ranges.at(-1)).toEqual([2550, 2552])
})

const D = 'dd'
const E = 'ee'
const exclusions = { [D]: [[7, 7]] as SeqRange[] }
const cached = { w: { [D]: 40 }, exclusions }

// A sealed receipt replaces the cached exclusions, even with none, but raises a watermark only: 50
// lifts 40, 9 leaves it. Open marks are cut to the watermark, so D 50 becomes 40, and E is dropped
// because no sealed receipt named it.
it.each([
  [
    'a sealed receipt counts as it is, and raises what later open ones may confirm',
    { decoded: { marks: [{ deviceHex: D, seq: 50 }], exclusions: null }, ackMarks: null, cached },
    {
      apply: { marks: [{ deviceHex: D, seq: 50 }], exclusions: {} },
      cache: { w: { [D]: 50 }, exclusions: {} },
    },
  ],
  [
    'an older sealed receipt lowers nothing',
    { decoded: { marks: [{ deviceHex: D, seq: 9 }], exclusions }, ackMarks: null, cached },
    { apply: { marks: [{ deviceHex: D, seq: 9 }], exclusions }, cache: cached },
  ],
  [
    'open marks confirm no more than a sealed receipt did before',
    {
      decoded: null,
      ackMarks: [
        { deviceHex: D, seq: 50 },
        { deviceHex: E, seq: 3 },
      ],
      cached,
    },
    { apply: { marks: [{ deviceHex: D, seq: 40 }], exclusions } },
  ],
  [
    'open marks alone confirm nothing',
    { decoded: null, ackMarks: [{ deviceHex: D, seq: 50 }], cached: undefined },
    { apply: null },
  ],
  [
    'a sealed receipt without marks still brings its exclusions',
    { decoded: { marks: [], exclusions }, ackMarks: null, cached: undefined },
    { apply: null, cache: { w: {}, exclusions } },
  ],
])('%s', (_, received, outcome) => expect(resolveReceiptApply(received)).toEqual(outcome))
