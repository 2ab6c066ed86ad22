/*
 * Shows the length notice for as long as the thread's store reports tooLong, and hands its
 * confirmation to the thread's returnToEditor.
 */
import { useStore } from '../state/index.ts'
import { t } from './chat-text.ts'
import { MessageNoticeDialog } from './message-notice-dialog.tsx'
import type { OpenChat } from './open-chat.ts'

export function MessageTooLongDialog({ chat: { thread } }: { chat: OpenChat }) {
  return (
    useStore(thread.view).tooLong && (
      <MessageNoticeDialog
        title={t('消息过长')}
        message={t('单条最多 20,000 个字符')}
        confirmLabel={t('返回编辑')}
        onConfirm={thread.returnToEditor}
      />
    )
  )
}
