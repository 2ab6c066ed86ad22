/*
 * Words the notice for a muted user by the kind of mute, looking each text up in the locale before
 * its values are filled in.
 */
import { fill, type TextKey, text, type UiLocale } from '../i18n/index.ts'
import { daysBetween, formatClockTime } from './time.ts'

/** Why a group takes nothing from the user. */
export type Mute =
  | { readonly scope: 'all' }
  | { readonly scope: 'member'; readonly permanent: true }
  | { readonly scope: 'member'; readonly until: number }

/**
 * Keyed by calendar days from now to the end; any other distance, a negative one too, falls back
 * to the date.
 */
const DEADLINES: Readonly<Record<number, TextKey>> = { 0: '今天 {hm}', 1: '明天 {hm}' }

/** When a mute ends. Nobody is muted long enough to need the year. */
export function muteDeadline(until: number, locale: UiLocale, now = Date.now()): string {
  const date = new Date(until)
  return fill(text(locale, DEADLINES[daysBetween(now, until)] ?? '{mon}月{day}日 {hm}'), {
    mon: date.getMonth() + 1,
    day: date.getDate(),
    hm: formatClockTime(until),
  })
}

export function muteNotice(mute: Mute | undefined, locale: UiLocale, now = Date.now()): string {
  if (!mute) return text(locale, '你已被禁言')
  if (mute.scope === 'all') return text(locale, '全员禁言')
  // Past this check the type has only the mute with `until` left.
  if ('permanent' in mute) return text(locale, '你已被永久禁言')
  const until = muteDeadline(mute.until, locale, now)
  return fill(text(locale, '你已被禁言至 {until}'), { until })
}
