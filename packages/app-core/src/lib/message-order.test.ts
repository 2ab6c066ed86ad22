/*
 * Takes each row out of a sorted list and inserts it again, which must restore the list whether
 * the others come in order or reversed.
 */
import { expect, it } from 'vitest'
import { insertSorted, LOCAL_SYSTEM_DEV, type Ordered } from './message-order.ts'

it('sorts by clock, counter, device and number, and rows without a place by their time', () => {
  // The row with only `ts: 2` counts as clock 2, counter 0, device '~~', number 0: after 'ff',
  // before number 1.
  const sorted: Ordered[] = [
    { ts: 9, order: { l: 1, c: 9, dev: 'ff', seq: 9 } },
    { ts: 9, order: { l: 2, c: 0, dev: 'ff', seq: 9 } },
    { ts: 2 },
    { ts: 1, order: { l: 2, c: 0, dev: LOCAL_SYSTEM_DEV, seq: 1 } },
    { ts: 1, order: { l: 2, c: 1, dev: '0a', seq: 2 } },
    { ts: 1, order: { l: 2, c: 1, dev: 'f0', seq: 1 } },
    { ts: 1, order: { l: 2, c: 1, dev: 'f0', seq: 2 } },
  ]
  for (const row of sorted) {
    const others = sorted.filter((other) => other !== row)
    expect(insertSorted(others, row)).toEqual(sorted)
    expect(insertSorted(others.toReversed(), row)).toEqual(sorted)
  }
})
