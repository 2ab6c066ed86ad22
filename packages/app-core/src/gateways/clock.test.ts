/*
 * Tests how the server clock turns Date headers into an offset and when it believes them.
 * `clockWith` feeds a new clock with made-up answers, each given by host and offset, and adds
 * `offset`, which reads back the correction in use. The cases cover agreement between hosts, the
 * thresholds, samples that are left out, and a device clock that is set while the clock is
 * running.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { confirmedMedian, createServerClock } from './clock.ts'
import { activateCore } from './testing/core.ts'

const NOON = Date.parse('2026-03-01T12:00:00Z')
const MINUTE = 60_000

// `performance` is faked too, because the clock compares it with `Date` to notice that the
// device's time was set.
beforeEach(() => vi.useFakeTimers({ now: NOON, toFake: ['Date', 'performance'] }))
afterEach(() => vi.useRealTimers())

/** What comes from a server whose clock is behind this one by the offset. */
type ServerAnswer = readonly [host: string, offsetMs: number, at?: number, rttMs?: number]

function clockWith(...answers: ServerAnswer[]) {
  const clock = createServerClock()
  const observe = (host: string, offsetMs: number, at = NOON, rttMs = 0) => {
    // Undoes the clock's own sum. For 60,500 the header says NOON - 61,000; the clock adds 500 for
    // the cut-off fraction and gets 60,500 back. Offsets that end in 500 give whole seconds, so
    // the header loses nothing.
    const date = new Date(at - rttMs / 2 - offsetMs - 500).toUTCString()
    clock.observeServerDate(`https://${host}/v1/x`, date, at - rttMs, at)
  }
  for (const answer of answers) observe(...answer)
  return { ...clock, observe, offset: () => Date.now() - clock.serverTimeNow() }
}

// The middle value needs a neighbour within 5,000 ms: among 0, 100 and 60,000 the 100 has one, but
// among 0, 6,000 and 12,000 the gaps are too wide.
it.each([
  ['one', [9_000], undefined],
  ['two that agree', [12_000, 10_000], 11_000],
  ['two that do not', [10_000, 20_000], undefined],
  ['a wrong one among three', [60_000, 0, 100], 100],
  ['three far from each other', [0, 6_000, 12_000], undefined],
  ['numbers, not texts', [-9_000, -10_000, 100_000], -9_000],
])('trusts what two servers say: %s', (_, offsets, expected) => {
  expect(confirmedMedian(offsets)).toBe(expected)
})

it('needs two hosts, whatever one of them says and however often', () => {
  const clock = clockWith(['a', 60_500], ['A', 60_500], ['a', 60_500])
  expect([clock.offset(), clock.clockSkewMs()]).toEqual([0, undefined])
  clock.observe('b', 60_500)
  expect([clock.offset(), clock.clockSkewMs()]).toEqual([60_500, 60_500])
})

it.each([
  [1_500, 0],
  [2_000, 2_000],
  [-2_000, -2_000],
])('corrects only what matters: %d ms', (offsetMs, corrected) => {
  // A header has no fractions of a second, so the answers come at a moment that makes up for it.
  const at = NOON + 500 + (offsetMs % 1_000)
  // For 1,500 the answers come at NOON + 1,000, so the header falls on NOON - 1,000 exactly. That
  // skew is reported but stays below the 2,000 ms from which it is applied.
  const clock = clockWith(['a', offsetMs, at], ['b', offsetMs, at])
  expect([clock.clockSkewMs(), clock.offset()]).toEqual([offsetMs, corrected])
})

it.each<[string, ServerAnswer]>([
  ['a request that took too long', ['b', 10_500, NOON, 5_002]],
  ['a request that was sent after its answer', ['b', 10_500, NOON, -2]],
  ['an answer too long ago', ['b', 10_500, NOON - 30 * MINUTE - 1]],
])('leaves out %s', (_, answer) => {
  // The odd answer goes first, because age is measured from the answer received last. In the other
  // order the one that is too old would count.
  expect(clockWith(answer, ['a', 10_500]).clockSkewMs()).toBeUndefined()
})

it('keeps its offset until others agree', () => {
  const clock = clockWith(['a', 10_500], ['b', 10_500], ['b', 90_500])
  expect(clock.offset()).toBe(10_500)
})

it.each([
  ['back', 10 * MINUTE],
  ['forward', -10 * MINUTE],
])('follows when the device has its clock set %s to the right time', (_, wrongMs) => {
  const clock = clockWith(['a', wrongMs + 500], ['b', wrongMs + 500], ['c', wrongMs + 500])
  vi.setSystemTime(NOON - wrongMs)
  // The first of these answers clears the three old samples. Otherwise two at 500 would face two
  // that are ten minutes off, the middle pair would disagree, and the old offset would stay.
  for (const host of ['a', 'store']) clock.observe(host, 500, Date.now())
  expect(clock.offset()).toBe(0)
})

it('traces changes that count, and the first rejection', () => {
  const traces = activateCore()
  const clock = clockWith(['a', 11_500], ['b', 11_500], ['a', 12_500], ['b', 12_500])
  clock.noteClockRejection()
  clock.noteClockRejection()
  expect(clock.clockRejectedDespiteCalibration()).toBe(true)
  // After the first correction the median goes from 11,500 to 12,000 and then 12,500. Each step is
  // below 1,000 ms, so neither is traced, yet the rejection reports the final skew.
  expect(traces).toEqual([
    ['clock.offset', { host: 'b', offsetMs: 11_500, rttMs: 0, servers: 2 }],
    ['clock.rejected', { skewMs: 12_500 }],
  ])
})

it('survives answers without a usable date', () => {
  const clock = createServerClock()
  for (const date of [null, '', 'soon']) clock.observeServerDate('http://a', date, NOON, NOON)
  clock.observeServerDate('ftp://a', new Date(NOON).toUTCString(), NOON, NOON)
  expect(clock.serverTimeNow()).toBe(NOON)
})
