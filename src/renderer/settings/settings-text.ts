import {
  DESKTOP_CHAT_TEXT,
  DESKTOP_FORWARD_TEXT,
  DESKTOP_SHELL_TEXT,
  fill,
  localeTable,
  type TextKey,
  text,
  type UiLocale,
} from '@quorl/ui-shared/i18n'

const MY_CARD = localeTable('DESKTOP_MY_CARD_TEXT')
const QR_SAVED = localeTable('DESKTOP_QR_SAVED')
const EDIT_TITLES = localeTable('DESKTOP_PROFILE_EDIT_TITLES')
const AVATAR = localeTable('PROFILE_AVATAR_TEXT')
const CONTACT_MENU = localeTable('DESKTOP_CONTACT_MENU_TEXT')
const SWITCH = localeTable('DESKTOP_SWITCH_COPY')
const ACCOUNT_RESULTS = localeTable('DESKTOP_ACCOUNT_RESULTS')

export type SettingsText = ReturnType<typeof settingsText>

/** Every text of the settings, with the accounts in them. */
export function settingsText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  const { format } = new Intl.NumberFormat(locale)
  const card = MY_CARD[locale]
  const { accounts } = DESKTOP_SHELL_TEXT[locale]

  return {
    title: t('我的'),
    settings: t('设置'),
    card,
    accounts,
    categories: {
      profile: t('我的'),
      card,
      language: t('语言'),
      notifications: t('通知与声音'),
      device: t('设备'),
      accounts,
      privacy: t('隐私与安全'),
      about: t('关于'),
    },
    close: t('关闭'),
    back: t('返回'),
    cancel: t('取消'),
    save: DESKTOP_CHAT_TEXT[locale].save,
    retry: t('重试'),
    loading: t('加载中…'),
    unavailable: t('暂未开放'),
    failed: t('操作失败'),
    saveFailed: t('保存失败，请重试'),

    editTitle: EDIT_TITLES[locale],
    avatarText: AVATAR[locale],
    copyDid: CONTACT_MENU[locale].copyDid,
    copied: CONTACT_MENU[locale].didCopied,
    qrSaved: QR_SAVED[locale],
    nickname: t('昵称'),
    username: t('用户名'),
    unset: t('未设置'),
    wallet: t('钱包'),
    nicknameSaved: t('昵称已保存'),
    usernameSaved: t('用户名已保存'),
    usernameIssues: {
      characters: t('仅支持英文字母和数字'),
      'too-short': t('至少 5 个字符'),
      taken: t('该用户名已被占用，请换一个'),
      network: t('网络错误，请重试'),
    },
    changeAvatar: t('更换头像'),
    applyAvatar: t('设为头像'),
    avatarSaved: t('头像已更新'),
    avatarFailed: t('头像更新失败'),
    avatarOption: (category: TextKey, index: number) => `${t(category)} ${format(index)}`,
    saveQr: t('保存二维码'),
    shareCard: t('分享名片'),
    shared: DESKTOP_FORWARD_TEXT[locale].success,

    ...SWITCH[locale],
    ...ACCOUNT_RESULTS[locale],
    /** The name keeps its own direction in the sentence. */
    expiredIdentity: (name: string) =>
      fill(SWITCH[locale].expiredIdentity, { name: `\u2068${name}\u2069` }),
    addIdentity: t('添加身份'),
    selectIdentity: t('设为当前身份'),
    removeIdentity: t('移除身份'),
    removeBody: t('将清除本设备中该身份的数据。'),
    remove: t('移除'),
    more: t('更多'),
    signOut: t('退出登录'),
    signingOut: t('正在退出'),
    switching: t('正在切换到'),
    switchFailed: t('切换失败，请重试'),
    reauth: t('需要重新登录'),
    goLogin: t('去登录'),
    continueAction: t('继续'),
  }
}
