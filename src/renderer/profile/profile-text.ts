/*
 * Gathers the wording for the profile panes into one object for a given locale. Single phrases are
 * looked up by their Chinese key, while the rest comes from tables indexed by locale. ProfileText
 * is derived from the returned object, so a text added there reaches the type by itself.
 */
import {
  DESKTOP_CHAT_TEXT,
  DESKTOP_FORWARD_TEXT,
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

export type ProfileText = ReturnType<typeof profileText>

/** Every text about the own profile. */
export function profileText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  const { format } = new Intl.NumberFormat(locale)

  return {
    card: MY_CARD[locale],
    cancel: t('取消'),
    save: DESKTOP_CHAT_TEXT[locale].save,
    retry: t('重试'),
    loading: t('加载中…'),
    failed: t('操作失败'),
    saveFailed: t('保存失败，请重试'),

    nickname: t('昵称'),
    username: t('用户名'),
    unset: t('未设置'),
    wallet: t('钱包'),
    copyDid: CONTACT_MENU[locale].copyDid,
    copied: CONTACT_MENU[locale].didCopied,
    editTitle: EDIT_TITLES[locale],
    nicknameSaved: t('昵称已保存'),
    usernameSaved: t('用户名已保存'),
    usernameIssues: {
      characters: t('仅支持英文字母和数字'),
      'too-short': t('至少 5 个字符'),
      taken: t('该用户名已被占用，请换一个'),
      network: t('网络错误，请重试'),
    },

    changeAvatar: t('更换头像'),
    avatarText: AVATAR[locale],
    applyAvatar: t('设为头像'),
    avatarSaved: t('头像已更新'),
    avatarFailed: t('头像更新失败'),
    // The cast hides an unknown category from the compiler, so callers must pass a real text key.
    // The index is written as given, with the digits of the locale: 3 becomes the category's
    // label, a space and "3" in English.
    avatarOption: (category: string, index: number) => `${t(category as TextKey)} ${format(index)}`,

    saveQr: t('保存二维码'),
    qrSaved: QR_SAVED[locale],
    shareCard: t('分享名片'),
    shared: DESKTOP_FORWARD_TEXT[locale].success,
  }
}
