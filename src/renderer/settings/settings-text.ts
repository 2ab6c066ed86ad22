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

const MY_CARD = localeTable({ 'zh-Hans': '我的名片', 'zh-Hant': '我的名片', en: 'My card' })

const PROFILE = localeTable({
  'zh-Hans': {
    editTitle: { nickname: '修改昵称', username: '修改用户名' },
    avatarText: {
      upload: '上传图片',
      chooseAgain: '重新选择',
      tooLarge: '图片大小不能超过 25 MB',
      unreadable: '无法读取此图片，请重新选择',
    },
    copyDid: '复制 DID',
    copied: 'DID 已复制',
    qrSaved: '二维码已保存',
  },
  en: {
    editTitle: { nickname: 'Edit nickname', username: 'Edit username' },
    avatarText: {
      upload: 'Upload image',
      chooseAgain: 'Choose again',
      tooLarge: 'Images must be 25 MB or smaller',
      unreadable: 'Unable to read this image. Choose another.',
    },
    copyDid: 'Copy DID',
    copied: 'DID copied',
    qrSaved: 'QR code saved',
  },
})

const ACCOUNTS = localeTable({
  'zh-Hans': {
    expiredIdentity: '{name} 的登录已失效。',
    transferTitle: '有未完成的传输',
    transferBody: '继续将中断当前身份未完成的发送、上传或下载。',
    removed: '身份已移除',
    removeFailed: '移除身份失败，请重试',
    signOutFailed: '退出登录失败，请重试',
  },
  en: {
    expiredIdentity: 'The login for {name} has expired.',
    transferTitle: 'Transfers in progress',
    transferBody:
      'Continuing will interrupt pending sends, uploads or downloads for the current identity.',
    removed: 'Identity removed',
    removeFailed: 'Couldn’t remove identity. Please try again.',
    signOutFailed: 'Couldn’t sign out. Please try again.',
  },
})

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

    ...PROFILE[locale],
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

    ...ACCOUNTS[locale],
    /** The name keeps its own direction in the sentence. */
    expiredIdentity: (name: string) =>
      fill(ACCOUNTS[locale].expiredIdentity, { name: `\u2068${name}\u2069` }),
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
