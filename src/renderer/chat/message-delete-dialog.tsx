/*
 * Draws the confirmation from the thread's store and keeps no state of its own. Both buttons only
 * send an action to the thread, so the dialog goes once the page no longer has confirmingDelete
 * set.
 */
import { formatDesktopDeleteMessages } from '@quorl/ui-shared/i18n'
import { DesktopDeleteDialog, WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import { t } from './chat-text.ts'
import type { OpenChat } from './open-chat.ts'

/** Asks before the marked messages are deleted from this device. */
export function MessageDeleteDialog({ chat: { thread, place } }: { chat: OpenChat }) {
  const { page } = useStore(thread.view)
  if (!page?.selection.confirmingDelete) return null
  // With nothing marked the dialog still stands, but canDelete is false.
  const { length } = page.selection.ids
  return (
    <DesktopDeleteDialog
      targetKey={place.conversation.id}
      title={formatDesktopDeleteMessages(WORKSPACE_LOCALE, length)}
      cancelLabel={t('取消')}
      deleteLabel={t('删除')}
      canDelete={length > 0}
      fallbackFocus=".desktop-messages-viewport"
      onCancel={() => void thread.execute({ action: 'cancel-delete' })}
      onConfirm={() => void thread.execute({ action: 'confirm-delete' })}
    />
  )
}
