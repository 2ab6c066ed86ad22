/*
 * Pins down the arithmetic of the expiry slider: days to places and back, single steps, and the
 * previewed end.
 */
import { expect, it } from 'vitest'
import {
  choiceDays,
  choiceFraction,
  daysChoice,
  fractionChoice,
  previewExpiresAt,
  stepChoice,
} from './invite-expiry.ts'

const daysAt = (fraction: number) => choiceDays(fractionChoice(fraction))

it('has a place for each day, to which the thumb comes back', () => {
  const all = Array.from({ length: 31 }, (_, days) => days)
  expect(all.map((days) => daysAt(choiceFraction(daysChoice(days))))).toEqual(all)
  // Fifteen days are one of the 16 between 14 and 30, so 0.5 + 0.25 / 16 = 0.515625.
  expect([1, 7, 14, 15, 29, 30, 0].map((days) => choiceFraction(daysChoice(days)))).toEqual([
    0, 0.25, 0.5, 0.515625, 0.734375, 0.75, 1,
  ])
})

it.each([
  [-1, 1],
  [0.0208, 1],
  [0.0209, 2],
  [0.5, 14],
  [0.8749, 30],
  [0.875, 0],
  [2, 0],
])('takes the place %d for %i days, where none are no end', (fraction, days) => {
  expect(daysAt(fraction)).toBe(days)
})

it('goes from the last day to no end, and back', () => {
  const step = (days: number, delta: number) => choiceDays(stepChoice(daysChoice(days), delta))
  expect([step(29, 1), step(30, 1), step(0, 1)]).toEqual([30, 0, 0])
  expect([step(0, -1), step(2, -1), step(1, -1)]).toEqual([30, 1, 1])
})

it('leaves the end where it is for as many days as there are left', () => {
  // The end at 1 differs from anything counted from 5, which shows which one was taken.
  const current = { kind: 'days', days: 6, expiresAt: 1 } as const
  expect(previewExpiresAt(current, daysChoice(6), 5)).toBe(1)
  expect(previewExpiresAt(current, daysChoice(7), 5)).toBe(7 * 86_400_000 + 5)
  expect(previewExpiresAt(current, daysChoice(0), 5)).toBeUndefined()
})
