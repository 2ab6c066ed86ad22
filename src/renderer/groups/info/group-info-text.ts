/*
 * Builds the strings that the group panel and its editor show, once per locale. Most come from the
 * shared dictionary through `text`, whose keys are the Chinese sentences; a few come from tables
 * made for the desktop. Strings that hold a number or a list are returned as functions, so that
 * the caller passes raw values and formatting stays here.
 */
import {
  DESKTOP_CHAT_TEXT,
  fill,
  localeTable,
  type TextKey,
  text,
  type UiLocale,
} from '@quorl/ui-shared/i18n'
import type { GroupInfoField } from '../../../bridge/groups/index.ts'
import { groupCreateText } from '../group-create-text.ts'

/**
 * Holds the sentence for a failed save and also the name of the avatar field, which is why
 * `fields` below reads from it.
 */
const SAVING = localeTable('DESKTOP_GROUP_INFO_SAVE_FAILED')
const DONE = localeTable('DONE')

/**
 * Partial on purpose: a locale without an entry falls back to the dictionary text behind each
 * `??`.
 */
const OWN: { readonly [Locale in UiLocale]?: { editTitle: string; description: string } } = {
  'zh-Hans': { editTitle: '编辑群信息', description: '输入群描述' },
  'zh-Hant': { editTitle: '編輯群組資訊', description: '輸入群組描述' },
}

export type GroupInfoLabels = ReturnType<typeof groupInfoText>

/** The texts of a group's panel, and of what its owner changes there. */
export function groupInfoText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  const { format } = new Intl.NumberFormat(locale)
  // How each field is named inside the failure sentence. The mapped type makes a new
  // `GroupInfoField` a type error until it has a name here.
  const fields: { readonly [Field in GroupInfoField]: string } = {
    name: t('群名称'),
    avatar: SAVING[locale].avatar,
    confirmJoin: t('入群需我确认'),
  }

  // The shared creation texts are spread first, so a key repeated below replaces the one from
  // there.
  return {
    ...groupCreateText(locale),
    title: DESKTOP_CHAT_TEXT[locale].groupInfo,
    number: format,
    edit: t('编辑'),
    editTitle: OWN[locale]?.editTitle ?? t('编辑群组'),
    changeAvatar: t('设置群头像'),
    confirmJoin: fields.confirmJoin,
    memberLimit: t('成员上限 500'),
    moderation: t('群禁言'),
    enabled: t('已开启'),
    disabled: t('未开启'),
    allMuted: t('全员禁言中'),
    someMuted: (count: number) =>
      fill(t('{mutedMemberCount} 人被禁言'), { mutedMemberCount: format(count) }),
    save: DESKTOP_CHAT_TEXT[locale].save,
    // Takes field ids and joins their names as the locale does: `['name']` in English gives "Could
    // not save: Group name. Try again."
    saveFailed: (failed: readonly GroupInfoField[]) =>
      fill(SAVING[locale].saveFailed, {
        fields: new Intl.ListFormat(locale).format(failed.map((field) => fields[field])),
      }),

    message: t('发消息'),
    mute: t('静音'),
    unmute: t('取消静音'),
    searchChat: t('搜索'),
    more: t('更多'),
    members: t('群成员'),
    memberCount: (count: number) => fill(t('{n} 名成员'), { n: format(count) }),
    privacy: t('隐私群 · 成员匿名'),
    addMembers: t('添加成员'),
    invite: t('邀请链接'),
    media: t('媒体文件'),
    description: t('群描述'),
    descriptionUnset: t('未设置，点击添加'),
    descriptionPlaceholder: OWN[locale]?.description ?? t('给这个群加个描述'),
    privateHint: t('仅自己可见'),
    announcement: t('群公告'),
    joinRequests: t('加入请求'),
    joinRequestsHint: t('审批新成员入群'),
    exit: { leave: t('退出群组'), dissolve: t('解散群组') },

    done: DONE[locale],
    textSaveFailed: t('保存失败，请重试'),
  }
}
