import type { TextKey } from '../i18n/index.ts'

const WEEKDAY_LONG = [
  '星期日',
  '星期一',
  '星期二',
  '星期三',
  '星期四',
  '星期五',
  '星期六',
] as const satisfies readonly TextKey[]

const DAY_MS = 86_400_000

type Values = Readonly<Record<string, string | number>>

const twoDigits = (value: number) => String(value).padStart(2, '0')

export const startOfDay = (ts: number): number => new Date(ts).setHours(0, 0, 0, 0)

/** Calendar days from one time to another. Those of 23 and of 25 hours count like all others. */
export const daysBetween = (from: number, to: number): number =>
  Math.round((startOfDay(to) - startOfDay(from)) / DAY_MS)

export function formatClockTime(ts: number): string {
  const date = new Date(ts)
  return `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
}

/** Writes times by the device's clock and time zone. `t` gives the words, filled in. */
export function createTimeFormatters(
  t: (key: TextKey, values?: Values) => string,
  serverTimeNow: () => number,
) {
  function formatDate(key: TextKey, date: Date): string {
    return t(key, { y: date.getFullYear(), m: date.getMonth() + 1, d: date.getDate() })
  }

  function formatDaySeparator(ts: number, now = serverTimeNow()): string {
    const date = new Date(ts)
    const distance = daysBetween(ts, now)
    if (distance <= 0) return t('今天') // the sender's clock may be ahead
    if (distance === 1) return t('昨天')
    if (distance < 7) return t(WEEKDAY_LONG[date.getDay()])
    const isThisYear = date.getFullYear() === new Date(now).getFullYear()
    return formatDate(isThisYear ? '{m}月{d}日' : '{y}年{m}月{d}日', date)
  }

  return {
    formatClockTime,
    formatDaySeparator,

    /** As short as it can be: it stands in every bubble. */
    formatBubbleTime(ts: number): string {
      const date = new Date(ts)
      return `${date.getHours()}:${twoDigits(date.getMinutes())}`
    },

    sameDay: (a: number, b: number): boolean => startOfDay(a) === startOfDay(b),

    formatEditedNote: (ts: number, now = serverTimeNow()): string =>
      t('已编辑于{when} {time}', { when: formatDaySeparator(ts, now), time: formatClockTime(ts) }),

    formatFileDateTime: (ts: number): string =>
      `${formatDate('{y}年{m}月{d}日', new Date(ts))} ${formatClockTime(ts)}`,
  }
}
