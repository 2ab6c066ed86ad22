import { type TextKey, text } from './catalogs.ts'
import localeNames from './locale-names.json' with { type: 'json' }
import { localeTable } from './locale-table.ts'
import type { UiLocale } from './locales.ts'

/** What the welcome page tells about, in its order. Each has a picture of the same name. */
export const WELCOME_THEMES = ['login', 'private', 'identity', 'multidevice'] as const
export type WelcomeTheme = (typeof WELCOME_THEMES)[number]

const DESKTOP_LOGIN_TEXT = localeTable('DESKTOP_LOGIN_TEXT')

const DESKTOP_PAIR_LOGIN_TEXT = localeTable('DESKTOP_PAIR_LOGIN_TEXT')

export const localeNamesIn = (locale: UiLocale): Readonly<Record<UiLocale, string>> =>
  localeNames[locale]

/** Every text of the login pages. */
export function loginText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  /** Some keys carry a slip of the pen, which readers of Chinese must not see. */
  const mended = (chinese: string, key: TextKey) => (locale === 'zh-Hans' ? chinese : t(key))
  const oneTapLogin = mended('一键登录', '一键登陆')

  return {
    t,
    text: { ...DESKTOP_LOGIN_TEXT[locale], oneTapLogin },
    languageLabel: localeNamesIn(locale)[locale],
    welcome: {
      login: { title: oneTapLogin, description: t('第三方授权，免记助记词，一步创建身份') },
      private: { title: t('私密对话'), description: t('端到端加密，每次对话，只有你和他看得见') },
      identity: { title: t('身份自主'), description: t('去中心化，数据和身份，由自己掌控') },
      multidevice: { title: t('多端同步'), description: t('换机不丢，扫码登录，聊天始终多端同步') },
    } satisfies Record<WelcomeTheme, { title: string; description: string }>,
    language: {
      title: DESKTOP_LOGIN_TEXT[locale].selectLanguage,
      search: t('搜索'),
      cancel: t('取消'),
      confirm: t('确定'),
      close: t('关闭'),
      followSystem: t('跟随系统'),
      automatic: t('自动'),
    },
    pair: {
      ...DESKTOP_PAIR_LOGIN_TEXT[locale],
      back: t('返回'),
      scan: t('扫码登录'),
      failureTitle: t('登录失败'),
      confirm: t('确定'),
      failureFallback: mended(
        '授权验证未通过，请重试或换一台已登录设备。',
        '授权验证未通过,请重试或换一台已登录设备。',
      ),
    },
  }
}

export type LoginText = ReturnType<typeof loginText>
