import { bodyViewOf } from './message-bodies.ts'
import type { OpenChat } from './open-chat.ts'
import { useOpenedMessage } from './use-opened-message.ts'

/** The menu that was asked for. */
export function MessageMenu({ chat }: { chat: OpenChat }) {
  const { message, anchor } = useOpenedMessage(chat, 'message-menu') ?? {}
  const Menu = message && bodyViewOf(chat.bodies, message).Menu
  return (
    Menu &&
    anchor && (
      <Menu
        key={message.id}
        chat={chat}
        message={message}
        anchor={anchor}
        onClose={() => chat.opened.update({ 'message-menu': undefined })}
      />
    )
  )
}
