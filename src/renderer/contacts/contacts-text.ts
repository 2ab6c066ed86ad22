/*
 * Gathers the texts of the screens about people into one flat object for a given language. Whole
 * tables are spread into it, single texts are looked up by key, and texts with a gap become
 * functions that fill it. `contactLabels` is that object for the workspace's language, made once
 * when the module loads, and `PROFILE_NOTICES` takes its messages from it. `isOnline` reads the
 * same presence values that the labels put into words.
 */
import { fill, localeTable, type TextKey, text, type UiLocale } from '@quorl/ui-shared/i18n'
import type { ContactPresence, ContactProfileSnapshot } from '../../bridge/contacts/index.ts'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'

const CONTACTS = localeTable('DESKTOP_CONTACTS_TEXT')
const MENU = localeTable('DESKTOP_CONTACT_MENU_TEXT')
const EDITOR = localeTable('DESKTOP_CONTACT_EDITOR_TEXT')
const LOOKUP = localeTable('DESKTOP_CONTACT_LOOKUP_TEXT')
const LOOKUP_STATUS = localeTable('DESKTOP_CONTACT_LOOKUP_STATUS_TEXT')
const ADD = localeTable('DESKTOP_CONTACT_ADD_TEXT')
const CHAT_PROFILE = localeTable('DESKTOP_CHAT_PROFILE_TEXT')
const ADD_REMARK = localeTable('DESKTOP_ADD_REMARK')
const ADD_PRIVATE_REMARK = localeTable('DESKTOP_ADD_PRIVATE_REMARK')
const EDIT_CONTACT = localeTable('DESKTOP_EDIT_CONTACT')
const BLOCKED = localeTable('DESKTOP_CONTACT_BLOCKED')

type Bucket = Extract<ContactPresence, { kind: 'seen' }>['bucket']

/**
 * Maps how long ago somebody was seen to a text key; `n_days_ago`, for one, reads as within a
 * month. `satisfies` demands a key for each bucket, so a new bucket does not compile until it has
 * a text.
 */
const presenceKeys = {
  online: '在线',
  recent: '最近在线',
  yesterday: '一天内在线',
  weekday: '一周内在线',
  n_days_ago: '一个月内在线',
  earlier: '很久以前上线',
} satisfies Record<Bucket, TextKey>

/**
 * A presence of another kind has no bucket, so `kind` is checked first and such a person counts as
 * not online.
 */
export const isOnline = (presence: ContactPresence): boolean =>
  presence.kind === 'seen' && presence.bucket === 'online'

/** Every text about people. */
export function contactsText(locale: UiLocale) {
  // The Chinese wording is itself the key, so changing it here means looking up another text, not
  // rewording this one.
  const t = (key: TextKey) => text(locale, key)
  // `format` can be taken off its object because `Intl.NumberFormat` hands it out already bound.
  const { format } = new Intl.NumberFormat(locale)
  // `count` is a pattern with a gap. It is taken out of the spread here, as `removeQuestion` and
  // `lookupTooShort` are below, so that just the function of that name is in the result.
  const { count, ...contacts } = CONTACTS[locale]
  const { removeQuestion, ...editor } = EDITOR[locale]
  const { lookupTooShort, ...lookupStatus } = LOOKUP_STATUS[locale]
  // Two texts are picked from this table and the rest left out, so a text added there does not
  // appear here by itself.
  const { bannerText, personalProfile } = CHAT_PROFILE[locale]

  // Where two sources share a key the later one wins, so the order of the spreads matters and the
  // single texts at the end go before the tables.
  return {
    ...contacts,
    // The number is grouped as the language does it: in English 1234 goes into the pattern as
    // "1,234".
    count: (total: number) => fill(count, { n: format(total) }),
    ...MENU[locale],
    ...editor,
    removeQuestion: (name: string) => fill(removeQuestion, { name }),
    ...LOOKUP[locale],
    ...lookupStatus,
    lookupTooShort: (missing: number) => fill(lookupTooShort, { n: format(missing) }),
    ...ADD[locale],
    personalProfile,
    bannerText: (name: string) => fill(bannerText, { name }),
    addRemark: ADD_REMARK[locale],
    addPrivateRemark: ADD_PRIVATE_REMARK[locale],
    editContact: EDIT_CONTACT[locale],
    blocked: BLOCKED[locale],
    /** Nothing at all where it is not known. */
    presence: (presence: ContactPresence) =>
      presence.kind === 'seen' ? t(presenceKeys[presence.bucket]) : undefined,

    privateOnly: t('仅自己可见'),
    title: t('联系人'),
    search: t('搜索'),
    create: t('新建联系人'),
    searchEmpty: t('没有找到相关结果'),
    nickname: t('昵称'),
    username: t('用户名'),
    remark: t('备注名'),
    unset: t('未设置'),
    message: t('发消息'),
    call: t('音视频'),
    mute: t('静音'),
    unmute: t('取消静音'),
    more: t('更多'),
    unavailable: t('暂未开放'),
    removeFromContacts: t('从联系人移除'),
    retry: t('重试'),
    add: t('添加'),
    addContact: t('添加联系人'),
    addToContacts: t('添加为联系人'),
    optionalRemark: t('备注名（可选）'),
    blockUser: t('屏蔽此用户'),
    unblock: t('解除屏蔽'),
    cancel: t('取消'),
    close: t('关闭'),
    deleteLabel: t('删除'),
    remarkPrivacy: t('备注名仅自己可见'),
    remarkSaved: t('备注已保存'),
    loading: t('加载中…'),
    failed: t('加载失败 · 重试'),
    emptyTitle: t('还没有联系人'),
    commandFailed: t('操作失败'),
  }
}

/** The screens about people speak the workspace's language. */
export const contactLabels = contactsText(WORKSPACE_LOCALE)

/**
 * The snapshot's `notice` may be missing. Without that case, the record below needs a text for
 * each kind, and a new kind does not compile until it has one.
 */
type Notice = NonNullable<ContactProfileSnapshot['notice']>

/** What the user hears when something was done with a profile. */
export const PROFILE_NOTICES: Readonly<Record<Notice['kind'], string>> = {
  'did-copied': contactLabels.didCopied,
  'username-copied': contactLabels.usernameCopied,
  'remark-saved': contactLabels.remarkSaved,
  removed: contactLabels.removed,
  added: contactLabels.added,
}
