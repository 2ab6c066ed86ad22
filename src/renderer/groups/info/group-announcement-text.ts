/*
 * Supplies the localized labels for a group's announcement and builds the byline with its author
 * and age. The type of the labels is derived from the function, so a label added to the returned
 * object is in the type too.
 */
import { fill, type TextKey, text, type UiLocale } from '@quorl/ui-shared/i18n'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

const LOADING: { readonly [Locale in UiLocale]?: string } = {
  'zh-Hans': '正在加载群公告…',
  'zh-Hant': '正在載入群公告…',
}

export type GroupAnnouncementText = ReturnType<typeof groupAnnouncementText>

/** The texts around a group's announcement. */
export function groupAnnouncementText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  const { format } = new Intl.NumberFormat(locale)

  function age(at: number, now: number): string {
    // A time ahead of this device's clock counts as zero past and reads as just published.
    const past = Math.max(0, now - at)
    // Units are rounded down: 90 minutes is below a day, so 1.5 hours gives 1.
    const count = (unit: number) => ({ n: format(Math.floor(past / unit)) })
    if (past < MINUTE) return t('刚刚')
    if (past < HOUR) return fill(t('{n} 分钟前'), count(MINUTE))
    if (past < DAY) return fill(t('{n} 小时前'), count(HOUR))
    if (past < 30 * DAY) return fill(t('{n} 天前'), count(DAY))
    return new Intl.DateTimeFormat(locale === 'zh-Hans' ? 'zh-CN' : locale).format(at)
  }

  return {
    updated: t('群主更新了群公告'),
    dismiss: t('关闭公告提示'),
    title: t('群公告'),
    close: t('关闭'),
    edit: t('编辑'),
    editTitle: t('编辑群公告'),
    editPlaceholder: t('输入群公告，群成员可见'),
    empty: t('还没有群公告'),
    emptyHint: t('群主可编辑群公告，成员可见'),
    retry: t('重试'),
    loading: LOADING[locale] ?? t('加载中…'),
    failed: t('加载失败 · 重试').split(' · ')[0],

    /** Who wrote it, and when. A privacy group names nobody. */
    byline(name: string | undefined, at: number, now = Date.now()): string {
      // Without a usable time the byline drops the age and keeps the owner's label, with the name
      // if there is one.
      if (!Number.isFinite(at) || at <= 0) return name ? `${t('群主')} ${name}` : t('群主')
      const when = age(at, now)
      return name
        ? fill(t('群主 {name} · {when}发布'), { name, when })
        : fill(t('群主 · {when}发布'), { when })
    },
  }
}
