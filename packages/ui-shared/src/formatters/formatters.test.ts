/*
 * Checks the formatters against fixed times, sizes and names, mostly at the limits where the
 * wording or rounding changes. The time formatters get the real Chinese texts and a clock that
 * stands still. Where a test passes its own `now`, that clock is not asked.
 */
import { expect, it, onTestFinished } from 'vitest'
import { fill, text } from '../i18n/index.ts'
import {
  createTimeFormatters,
  formatBytes,
  formatFileNameForDisplay,
  mediaPreviewSize,
  muteNotice,
  splitFileNameDisplay,
} from './index.ts'

/**
 * Without an offset the string is read as local time, as the formatters read it back, so the
 * expectations name no zone.
 */
const at = (when: string) => new Date(when).getTime()

const { formatBubbleTime, formatClockTime, formatDaySeparator, formatEditedNote, sameDay } =
  createTimeFormatters(
    (key, values = {}) => fill(text('zh-Hans', key), values),
    () => at('2026-01-08T12:00'),
  )

// Six days back still gives a weekday, seven give a date. The year appears when the calendar years
// differ, even if only a week lies between.
it.each([
  ['a clock that is ahead', '2026-01-09T00:01', '2026-01-08T23:59', '今天'],
  ['two minutes before, past midnight', '2026-01-07T23:59', '2026-01-08T00:01', '昨天'],
  ['six days before, in another year', '2025-12-30T12:00', '2026-01-05T00:00', '星期二'],
  ['a week before', '2026-01-01T23:00', '2026-01-08T01:00', '1月1日'],
  ['a week before, in another year', '2025-12-31T12:00', '2026-01-08T12:00', '2025年12月31日'],
])('names the day of a message: %s', (_, sent, now, day) => {
  expect(formatDaySeparator(at(sent), at(now))).toBe(day)
})

it('counts days by the calendar, also when the clocks change', () => {
  const { TZ } = process.env
  process.env.TZ = 'Europe/Berlin'
  onTestFinished(() => {
    // Assigning undefined to an environment variable would store the word "undefined", so an unset
    // zone must be deleted.
    if (TZ === undefined) delete process.env.TZ
    else process.env.TZ = TZ
  })

  // The times must be made after TZ is set. From midnight to midnight these days last 23 and 25
  // hours, or 0.96 and 1.04 days, and both round to 1.
  const sundayOf23Hours = at('2026-03-29T00:30')
  const sundayOf25Hours = at('2026-10-25T00:30')
  expect(formatDaySeparator(sundayOf23Hours, at('2026-03-30T00:10'))).toBe('昨天')
  expect(formatDaySeparator(sundayOf25Hours, at('2026-10-26T23:50'))).toBe('昨天')
  expect(sameDay(sundayOf25Hours, at('2026-10-25T23:50'))).toBe(true)
})

it('writes a time as its place needs it', () => {
  const sent = at('2026-01-07T09:05')
  expect([formatBubbleTime(sent), formatClockTime(sent), formatEditedNote(sent)]).toEqual([
    '9:05',
    '09:05',
    '已编辑于昨天 09:05',
  ])
})

it.each([
  [undefined, '0 B'],
  [-5, '0 B'],
  [1023, '1023 B'],
  [1280, '1.3 KB'],
  [102_349, '100.0 KB'],
  [102_400, '100 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1.0 MB'],
  [1024 ** 5, '1024 TB'],
])('writes %s bytes as %s', (bytes, size) => {
  expect(formatBytes(bytes)).toBe(size)
})

it.each([
  ['2026-01-31T18:00', '你已被禁言至 今天 18:00'],
  ['2026-02-01T09:00', '你已被禁言至 明天 09:00'],
  ['2026-10-16T18:00', '你已被禁言至 10月16日 18:00'],
])('tells until when the user is muted: %s', (until, notice) => {
  const mute = { scope: 'member', until: at(until) } as const
  expect(muteNotice(mute, 'zh-Hans', at('2026-01-31T12:00'))).toBe(notice)
})

// The tighter limit sets the scale: 260 / 3000 for the tall picture, which makes it 86.67 wide,
// and 240 / 10 for the small one.
it.each([
  ['a tall picture', [1000, 3000], 86.67, 260],
  ['a small one', [10, 10], 240, 240],
  ['one without a size', [undefined, 100], 240, 160],
  ['one that cannot be', [100, -1], 240, 160],
])('gives a picture the room that there is: %s', (_, [width, height], shownWidth, shownHeight) => {
  const size = mediaPreviewSize(width, height, 240, 160)
  expect(size.width).toBeCloseTo(shownWidth)
  expect(size.height).toBeCloseTo(shownHeight)
})

// An extension needs text before its dot and after it, so '.bashrc' and 'notes.' stay whole.
it.each([
  ['archive.tar.gz', 'archive', '.tar', '.gz'],
  ['my.photo.final.jpg', 'my.photo', '.final', '.jpg'],
  ['.env.local', '.env', '', '.local'],
  ['a..b', 'a.', '', '.b'],
  ['.bashrc', '.bashrc', '', ''],
  ['notes.', 'notes.', '', ''],
])('keeps the end of a file name apart: %s', (name, stem, qualifier, extension) => {
  expect(splitFileNameDisplay(name)).toEqual({ stem, qualifier, extension })
})

it('shows in a file name what would turn its letters round', () => {
  expect(formatFileNameForDisplay('photo\u202Egpj.exe')).toBe('photo[U+202E]gpj.exe')
})
