import { bodyViewOf } from './message-bodies.ts'
import { MessageFailureMenu } from './message-failure-menu.tsx'
import { hasFailed } from './message-meta.tsx'
import type { OpenChat } from './open-chat.ts'
import { useOpenedMessage } from './use-opened-message.ts'

/** The menu that was asked for. */
export function MessageMenu({ chat }: { chat: OpenChat }) {
  const { message, anchor } = useOpenedMessage(chat, 'message-menu') ?? {}
  if (!message || !anchor) return null
  const { Menu, FailureMenu = MessageFailureMenu } = bodyViewOf(chat.bodies, message)
  const Shown = hasFailed(message) ? FailureMenu : Menu
  return (
    Shown && (
      <Shown
        key={message.id}
        chat={chat}
        message={message}
        anchor={anchor}
        onClose={() => chat.opened.update({ 'message-menu': undefined })}
      />
    )
  )
}
