import { localeTable } from './locale-table.ts'

/** Hints where no conversation shows. */
export const DESKTOP_CONVERSATIONS_TEXT = localeTable({
  'zh-Hans': {
    emptyDescription: '添加联系人或新建群组，开始聊天',
    unselectedHint: '选择一个聊天，开始发消息',
  },
  en: {
    emptyDescription: 'Add a contact or create a group to start chatting',
    unselectedHint: 'Select a chat to start messaging',
  },
})
