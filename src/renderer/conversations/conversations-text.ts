/*
 * Gathers the labels of the conversation column for one locale, so that components take finished
 * text as props. Shared phrases are looked up by their Chinese wording. The desktop texts are
 * spread in the middle of the object, so they win over entries above them and lose to entries
 * below: the order matters.
 */
import {
  DESKTOP_CHAT_TEXT,
  DESKTOP_CONVERSATIONS_TEXT,
  fill,
  type TextKey,
  text,
  type UiLocale,
} from '@quorl/ui-shared/i18n'

export type ConversationsText = ReturnType<typeof conversationsText>

export function conversationsText(locale: UiLocale) {
  const t = (key: TextKey) => text(locale, key)
  return {
    list: t('会话'),
    search: t('搜索'),
    create: t('新建聊天'),
    connecting: t('网络连接中...'),
    connectionFailed: t('网络连接失败'),
    emptyTitle: t('还没有聊天'),
    ...DESKTOP_CONVERSATIONS_TEXT[locale],
    conversationMenu: t('更多'),
    actions: {
      'toggle-pin': t('置顶'),
      'toggle-mute': t('免打扰'),
      'mark-read': t('标记已读'),
      hide: t('隐藏会话'),
      delete: t('删除'),
    },
    unpin: t('取消置顶'),
    unmute: t('取消免打扰'),
    deleteTitle: t('删除会话'),
    // A function, because the title is known only once a conversation has been picked.
    deleteMessage: (title: string) =>
      fill(t('删除后将移除与「{title}」的本地聊天记录，且不可恢复。'), { title }),
    cancelDelete: t('取消'),
    confirmDelete: t('删除'),
    createMenu: t('新建聊天'),
    createActions: {
      group: t('新建群组'),
      'privacy-group': t('新建隐私群'),
      contact: t('新建联系人'),
    },
    row: { pinned: t('置顶'), muted: t('免打扰'), read: DESKTOP_CHAT_TEXT[locale].read },
  }
}
