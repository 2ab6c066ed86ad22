/*
 * Gathers the wording of the settings frame for one locale. The dialog draws a button for each
 * entry of categories in the order written here, and uses the keys to tell which of them can be
 * opened.
 */
import {
  DESKTOP_SHELL_TEXT,
  localeTable,
  type TextKey,
  text,
  type UiLocale,
} from '@quorl/ui-shared/i18n'

const MY_CARD = localeTable('DESKTOP_MY_CARD_TEXT')

export type SettingsText = ReturnType<typeof settingsText>

/** The texts around whatever the settings show. */
export function settingsText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)

  return {
    settings: t('设置'),
    categories: {
      profile: t('我的'),
      card: MY_CARD[locale],
      language: t('语言'),
      notifications: t('通知与声音'),
      device: t('设备'),
      accounts: DESKTOP_SHELL_TEXT[locale].accounts,
      privacy: t('隐私与安全'),
      about: t('关于'),
    },
    close: t('关闭'),
    back: t('返回'),
    retry: t('重试'),
    loading: t('加载中…'),
    unavailable: t('暂未开放'),
    failed: t('操作失败'),
  }
}
