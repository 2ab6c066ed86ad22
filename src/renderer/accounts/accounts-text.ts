/*
 * Gathers the texts about saved accounts for one locale in a single flat object. The shared tables
 * are spread in first and single texts are added after them, so a key named below wins over the
 * same key in a table. Most entries are plain strings; expiredIdentity is a function that fills in
 * a name.
 */
import {
  DESKTOP_SHELL_TEXT,
  fill,
  localeTable,
  type TextKey,
  text,
  type UiLocale,
} from '@quorl/ui-shared/i18n'

const SWITCH = localeTable('DESKTOP_SWITCH_COPY')
const RESULTS = localeTable('DESKTOP_ACCOUNT_RESULTS')
const CONNECT_WALLET = localeTable('DESKTOP_CONNECT_WALLET_TITLE')

/**
 * Follows what the function returns, so a text added there is known to the users of this type at
 * once.
 */
export type AccountsText = ReturnType<typeof accountsText>

/** Every text about the saved accounts. */
export function accountsText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  // In Chinese the label is the provider's name, a space and the word for the key 登录; elsewhere a
  // whole sentence is looked up, so each language keeps its own word order.
  const isChinese = locale === 'zh-Hans' || locale === 'zh-Hant'

  return {
    ...SWITCH[locale],
    ...RESULTS[locale],
    /** The name keeps its own direction in the sentence. */
    expiredIdentity: (name: string) =>
      fill(SWITCH[locale].expiredIdentity, { name: `\u2068${name}\u2069` }),
    accounts: DESKTOP_SHELL_TEXT[locale].accounts,
    cancel: t('取消'),
    close: t('关闭'),
    loading: t('加载中…'),
    unavailable: t('暂未开放'),
    failed: t('操作失败'),
    diskFull: t('存储空间不足，请清理后重试'),
    more: t('更多'),

    addIdentity: t('添加身份'),
    signInWith: {
      google: isChinese ? `Google ${t('登录')}` : t('使用 Google 账号登录'),
      apple: isChinese ? `Apple ${t('登录')}` : t('使用 Apple 账号登录'),
      wallet: CONNECT_WALLET[locale],
    },
    selectIdentity: t('设为当前身份'),
    switching: t('正在切换到'),
    switchFailed: t('切换失败，请重试'),
    reauth: t('需要重新登录'),
    goLogin: t('去登录'),
    continueAction: t('继续'),
    removeIdentity: t('移除身份'),
    removeBody: t('将清除本设备中该身份的数据。'),
    remove: t('移除'),
    signOut: t('退出登录'),
    signingOut: t('正在退出'),
  }
}
