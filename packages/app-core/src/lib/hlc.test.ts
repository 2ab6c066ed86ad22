/*
 * Checks that the hybrid clock moves forward with every message sent or received, stays within
 * half an hour of the physical time, and sorts the same as numbers and as bytes.
 */
import { expect, it } from 'vitest'
import { hlcCompare, hlcEncode10, hlcReceive, hlcSendLocal } from './hlc.ts'

const HALF_HOUR = 1_800_000

// The counter goes on while the time stands still or runs back, and starts again at 0 with a later
// time. After 65,535 it would need more than 16 bits, so the millisecond moves on instead.
it.each([
  [{ l: 1000, c: 5 }, 1000, { l: 1000, c: 6 }],
  [{ l: 1000, c: 5 }, 2000, { l: 2000, c: 0 }],
  [{ l: 1000, c: 5 }, 900, { l: 1000, c: 6 }],
  [{ l: 1000, c: 65_535 }, 900, { l: 1001, c: 0 }],
])('sends after %j at %d', (state, now, next) => {
  expect(hlcSendLocal(state, now)).toEqual(next)
})

// The local state is 1000 with counter 5. Where the message has the same time, the higher counter
// counts: 2 against 5 gives 6, and 9 gives 10.
it.each([
  ['at the same time', { l: 1000, c: 9 }, 900, { l: 1000, c: 10 }],
  ['at the same time, with less events', { l: 1000, c: 2 }, 900, { l: 1000, c: 6 }],
  ['from a clock that is ahead', { l: 5000, c: 3 }, 4000, { l: 5000, c: 4 }],
  ['from the past', { l: 500, c: 9 }, 900, { l: 1000, c: 6 }],
  ['with its counter at the end', { l: 5000, c: 65_535 }, 4000, { l: 5001, c: 0 }],
  ['with its counter beyond the end', { l: 5000, c: 2 ** 32 }, 4000, { l: 5001, c: 0 }],
  ['when both are past', { l: 500, c: 9 }, 2000, { l: 2000, c: 0 }],
  ['half an hour ahead', { l: 900 + HALF_HOUR, c: 0 }, 900, { l: 900 + HALF_HOUR, c: 1 }],
])('receives a message %s', (_, message, now, next) => {
  expect(hlcReceive({ l: 1000, c: 5 }, message.l, message.c, now)).toEqual(next)
})

it('refuses what runs too far ahead', () => {
  // One millisecond more than is allowed; exactly half an hour still passes in the cases above.
  const ahead = 900 + HALF_HOUR + 1
  expect(() => hlcReceive({ l: 0, c: 0 }, ahead, 0, 900)).toThrow('HLC: 领先物理时钟过多')
  expect(() => hlcSendLocal({ l: ahead, c: 0 }, 900)).toThrow('HLC: 领先物理时钟过多')
})

it('orders readings, also as bytes', () => {
  // The values reach past one byte and past 32 bits, so a wrong byte order or a lost upper half
  // would show in the sorting.
  const readings = [
    { l: 1, c: 258 },
    { l: 256, c: 0 },
    { l: 256, c: 1 },
    { l: 2 ** 40, c: 0 },
  ]
  const shuffled = [2, 0, 3, 1].map((index) => readings[index])
  expect(shuffled.toSorted(hlcCompare)).toEqual(readings)
  expect(shuffled.toSorted((a, b) => Buffer.compare(hlcEncode10(a), hlcEncode10(b)))).toEqual(
    readings,
  )
  // Eight bytes of time come first, then two of the counter: 258 is 1 * 256 + 2.
  expect(hlcEncode10(readings[0])).toEqual(new Uint8Array([0, 0, 0, 0, 0, 0, 0, 1, 1, 2]))
})
