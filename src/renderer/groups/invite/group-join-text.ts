/*
 * Gathers the words of the join dialog for one locale, from the shared texts and a table of its
 * own.
 */
import {
  fill,
  formatGroupJoinPreviewMembers,
  localeTable,
  type TextKey,
  text,
  type UiLocale,
} from '@quorl/ui-shared/i18n'
import { GROUP_JOIN_MESSAGE_MAX_LENGTH } from '../../../bridge/groups/index.ts'

/**
 * Spread into the middle of the result: its entries win over equal keys above that place and lose
 * to those below.
 */
const OWN = localeTable('DESKTOP_GROUP_JOIN_TEXT')

export type GroupJoinText = ReturnType<typeof groupJoinText>

/** The texts with which a group is joined. */
export function groupJoinText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)

  return {
    title: t('加入群聊'),
    close: t('关闭'),
    cancel: t('取消'),
    join: t('加入群聊'),
    joining: t('加入中…'),
    memberCount: (count: number) =>
      formatGroupJoinPreviewMembers(count, locale, (key, values) => fill(t(key), values)),
    privacy: t('隐私群 · 成员匿名'),
    messagePlaceholder: t('留言（选填）'),
    // With a limit of 40, a message of 12 gives 12/40.
    messageCount: (length: number) => `${length}/${GROUP_JOIN_MESSAGE_MAX_LENGTH}`,
    apply: t('申请加入'),
    back: t('返回'),
    invalidTitle: t('邀请链接已失效'),
    ...OWN[locale],
    loading: t('加载中…'),
    loadRetry: t('加载失败 · 重试'),
    failed: t('操作失败'),
    retry: t('重试'),
  }
}
