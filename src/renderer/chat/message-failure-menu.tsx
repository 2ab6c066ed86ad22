/*
 * Offers two ways on for a failed message and turns the choice into a call with its id: a retry
 * goes straight to the thread, a deletion through the shared intents.
 */
import { DesktopMenu, MenuIcon } from '../product-ui/index.ts'
import { chatText, t } from './chat-text.ts'
import { MESSAGE_INTENTS } from './message-intents.ts'
import type { MessageMenuProps } from './open-chat.ts'

/** What becomes of an own message that could not be sent. */
export const MessageFailureMenu = ({
  chat,
  message: { id },
  anchor,
  onClose,
}: MessageMenuProps) => (
  <DesktopMenu
    label={t('发送失败')}
    items={[
      { id: 'retry', label: chatText.resend, icon: <MenuIcon name="menuRetry" /> },
      {
        id: 'delete',
        label: t('删除'),
        icon: <MenuIcon name="menuDelete" />,
        danger: true,
        separatorBefore: true,
      },
    ]}
    anchor={anchor}
    onAction={(action) => {
      // Whatever is not 'retry' deletes, so a third entry needs a branch of its own.
      if (action === 'retry') void chat.thread.retry(id)
      else MESSAGE_INTENTS['delete-local'](chat, id)
    }}
    onClose={onClose}
  />
)
