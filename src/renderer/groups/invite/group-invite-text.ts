/*
 * Builds the strings for the invitation dialogs, for one locale. Fixed sentences come from the
 * shared dictionary and a desktop table; days, counts and times come as functions over raw values.
 */
import { createTimeFormatters, formatClockTime } from '@quorl/ui-shared/formatters'
import {
  DESKTOP_CHAT_TEXT,
  fill,
  localeTable,
  type TextKey,
  text,
  type UiLocale,
} from '@quorl/ui-shared/i18n'

const OWN = localeTable('DESKTOP_GROUP_INVITE_TEXT')

/** Days as a text of their own. */
function formatDesktopInviteDays(locale: UiLocale, days: number): string {
  // Both Chinese locales get their own form, with a space: 7 becomes "7 天". The others leave
  // plural and order to `Intl`, as in "7 days" in English.
  if (locale === 'zh-Hans' || locale === 'zh-Hant') return `${days} 天`
  const unit = { style: 'unit', unit: 'day', unitDisplay: 'long' } as const
  return new Intl.NumberFormat(locale, unit).format(days)
}

/** No link holds long enough to need the year. */
function formatDesktopInviteExpiresAt(timestamp: number): string {
  // Read in the computer's time zone. Months count from 0, hence the + 1, and both parts are
  // padded: 5 March gives "03/05", followed by the clock time.
  const date = new Date(timestamp)
  const day = [date.getMonth() + 1, date.getDate()].map((part) => `${part}`.padStart(2, '0'))
  return `${day.join('/')} ${formatClockTime(timestamp)}`
}

export type GroupInviteText = ReturnType<typeof groupInviteText>

/** The texts with which others are invited into a group. */
export function groupInviteText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  const { format } = new Intl.NumberFormat(locale)
  // The formatters ask for texts by key; this passes them through the same dictionary, with empty
  // values where a text has no gaps.
  const times = createTimeFormatters((key, values = {}) => fill(t(key), values), Date.now)

  // The desktop table is spread after the dictionary texts and wins over a key they share, while
  // the functions after it win over the table.
  return {
    title: t('邀请进群'),
    close: t('关闭'),
    cancel: t('取消'),
    save: DESKTOP_CHAT_TEXT[locale].save,
    memberCount: (count: number) => fill(t('{n} 名成员'), { n: format(count) }),
    privacy: t('隐私群 · 成员匿名'),
    expiry: t('链接有效期'),
    permanent: t('永久'),
    expired: t('已过期'),
    unavailable: t('暂不可用'),
    invalid: t('链接失效'),
    regenerate: t('重新生成链接'),
    saveQr: t('保存二维码'),
    forward: t('转发'),
    loading: t('加载中…'),
    retry: t('加载失败 · 重试'),
    saveFailed: t('保存失败，请重试'),
    due: t('到期时间'),
    never: t('永不过期'),
    ...OWN[locale],

    days: (days: number) => formatDesktopInviteDays(locale, days),
    anchor: format,
    dateTime: times.formatFileDateTime,
    expiresAt: formatDesktopInviteExpiresAt,
  }
}
