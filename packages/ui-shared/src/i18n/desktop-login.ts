/*
 * Gathers the texts of the login pages into one object per locale, grouped by page. Shared texts
 * are looked up by their Chinese key, the rest comes from tables of single screens. In most groups
 * a table is spread first, so an entry named after it wins over one of the same name in the table.
 * Each call of `loginText` builds a new object, but the parsed tables beneath it are kept.
 */
import type { UiLocale } from '../locales/index.ts'
import { type TextKey, text } from './catalogs.ts'
import localeNames from './locale-names.json' with { type: 'json' }
import { localeTable } from './locale-table.ts'

/** What the welcome page tells about, in its order. Each has a picture of the same name. */
export const WELCOME_THEMES = ['login', 'private', 'identity', 'multidevice'] as const
/**
 * Derived from the list, so a theme added there fails to compile in `loginText` until `welcome`
 * has a title and description for it.
 */
export type WelcomeTheme = (typeof WELCOME_THEMES)[number]

/**
 * Making these tables at load parses nothing. The first read of a locale through one of them
 * parses that locale's JSON once, and the other tables then share the result.
 */
const DESKTOP_LOGIN_TEXT = localeTable('DESKTOP_LOGIN_TEXT')

const DESKTOP_PAIR_LOGIN_TEXT = localeTable('DESKTOP_PAIR_LOGIN_TEXT')

const DESKTOP_BROWSER_LOGIN_TEXT = localeTable('DESKTOP_BROWSER_LOGIN_TEXT')
const SETTINGS_REOPEN_BROWSER = localeTable('SETTINGS_REOPEN_BROWSER')

/**
 * Its `sign` text also serves as the signature hint in locales that `SIGNATURE_HINT` leaves out.
 */
const DESKTOP_WALLET_LOGIN_TEXT = localeTable('DESKTOP_WALLET_LOGIN_TEXT')
const SETTINGS_WALLET_QR_EXPIRED = localeTable('SETTINGS_WALLET_QR_EXPIRED')

const DESKTOP_PASSWORD_RECOVERY = localeTable('DESKTOP_PASSWORD_RECOVERY')
const DESKTOP_PASSWORD_DESCRIPTION = localeTable('DESKTOP_PASSWORD_DESCRIPTION')
const SETTINGS_PASSWORD_DESCRIPTION = localeTable('SETTINGS_PASSWORD_DESCRIPTION')
const DESKTOP_SIGNATURE_WAIT_TEXT = localeTable('DESKTOP_SIGNATURE_WAIT_TEXT')

const DESKTOP_IDENTITY_LOGIN_TEXT = localeTable('DESKTOP_IDENTITY_LOGIN_TEXT')
const DESKTOP_DEVICE_REMOVED = localeTable('DESKTOP_DEVICE_REMOVED')
const DESKTOP_KEYRING_MISSING = localeTable('DESKTOP_KEYRING_MISSING')

/** A sentence, where the wallet's own page has a title. */
const SIGNATURE_HINT: Readonly<Partial<Record<UiLocale, string>>> = {
  'zh-Hans': '请在钱包中确认签名',
  'zh-Hant': '請在錢包中確認簽名',
}

/**
 * The locale given is the language of the answer, and the key read from the result is the language
 * being named. Using the same locale for both gives a language's name for itself, such as
 * "English" for `en`.
 */
export const localeNamesIn = (locale: UiLocale): Readonly<Record<UiLocale, string>> =>
  localeNames[locale]

/** Every text of the login pages. */
export function loginText(locale: UiLocale) {
  // A key without a text in the locale comes back as it is, so the reader would see the Chinese
  // wording.
  const t = (key: TextKey) => text(locale, key)
  /** Some keys are worded in a way that readers of Chinese should not see. */
  const mended = (chinese: string, key: TextKey) => (locale === 'zh-Hans' ? chinese : t(key))
  // The second argument must stay exactly as the catalogs spell it, since other locales find their
  // text by it. Readers of `zh-Hans` get the first argument, because for them the key itself would
  // be the text. The result is used twice below: among the login texts and as a welcome title.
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
      otherMethods: t('其他方式'),
      failureTitle: t('登录失败'),
      confirm: t('确定'),
      failureFallback: mended(
        '授权验证未通过，请重试或换一台已登录设备。',
        '授权验证未通过,请重试或换一台已登录设备。',
      ),
      keyringMissing: DESKTOP_KEYRING_MISSING[locale],
    },
    browser: {
      ...DESKTOP_BROWSER_LOGIN_TEXT[locale],
      settingsReopen: SETTINGS_REOPEN_BROWSER[locale],
      failed: t('授权失败'),
      failedHint: t('请重试'),
      back: t('返回'),
      cancel: t('取消'),
      retry: t('重试'),
    },
    wallet: {
      ...DESKTOP_WALLET_LOGIN_TEXT[locale],
      settingsExpired: SETTINGS_WALLET_QR_EXPIRED[locale],
      connecting: t('连接中…'),
      back: t('返回'),
      cancel: t('取消'),
    },
    password: {
      ...DESKTOP_PASSWORD_RECOVERY[locale],
      title: t('两步验证'),
      description: DESKTOP_PASSWORD_DESCRIPTION[locale],
      settingsDescription: SETTINGS_PASSWORD_DESCRIPTION[locale],
      placeholder: t('输入密码'),
      signingIn: t('登录中…'),
      waitSignature: DESKTOP_SIGNATURE_WAIT_TEXT[locale],
      signatureHint: SIGNATURE_HINT[locale] ?? DESKTOP_WALLET_LOGIN_TEXT[locale].sign,
      show: t('显示密码'),
      hide: t('隐藏密码'),
      wrong: t('密码错误'),
      submit: t('登录'),
      back: t('返回'),
    },
    identity: {
      ...DESKTOP_IDENTITY_LOGIN_TEXT[locale],
      signingIn: t('正在登录'),
      syncing: t('同步身份中'),
      google: t('该 Google 账号尚未创建身份'),
      apple: mended('该 Apple 账户尚未创建身份', '该 Apple 账号尚未创建身份'),
      wallet: mended('该钱包地址尚未创建身份', '该地址尚未创建身份'),
      back: t('返回'),
      retry: t('重试'),
    },
    removed: { ...DESKTOP_DEVICE_REMOVED[locale], confirm: t('知道了') },
  }
}

/**
 * Follows whatever `loginText` returns, so a new text there needs no second declaration here.
 */
export type LoginText = ReturnType<typeof loginText>
