/*
 * Builds the labels for both steps of forwarding in one locale, the picker's and the result's.
 * They are drawn from the shared phrases, looked up by their Chinese wording, and from the desktop
 * texts for forwarding and chat.
 */
import {
  DESKTOP_CHAT_TEXT,
  DESKTOP_FORWARD_TEXT,
  fill,
  formatDesktopForwardSummary,
  text,
  type UiLocale,
} from '@quorl/ui-shared/i18n'

export type ForwardLabels = ReturnType<typeof forwardLabels>

export function forwardLabels(locale: UiLocale) {
  const own = DESKTOP_FORWARD_TEXT[locale]
  const { sending } = DESKTOP_CHAT_TEXT[locale]
  // Can be taken off its object because Intl hands out format already bound to the formatter.
  const { format } = new Intl.NumberFormat(locale)
  const close = text(locale, '关闭')

  return {
    picker: {
      title: text(locale, '转发给'),
      close,
      cancel: text(locale, '取消'),
      search: text(locale, '搜索'),
      recent: own.recent,
      contacts: text(locale, '联系人'),
      loading: text(locale, '加载中…'),
      failed: text(locale, '操作失败'),
      empty: text(locale, '没有可转发的会话'),
      noResults: text(locale, '没有找到相关结果'),
      forward: text(locale, '转发'),
      sending,
      // The number is formatted before it is filled in, so 1234 reads 1,234 where the locale
      // groups digits that way.
      selected: (count: number) => fill(text(locale, '已选 {count}'), { count: format(count) }),
    },
    result: {
      title: own.result,
      close,
      failed: own.failed,
      retry: own.retry,
      sending,
      chat: text(locale, '会话'),
      summary: (succeeded: number, failed: number) =>
        formatDesktopForwardSummary(locale, succeeded, failed),
    },
  }
}
