import { useStore } from '../state/index.ts'
import { bodyViewOf } from './message-bodies.ts'
import type { OpenChat } from './open-chat.ts'
import { isMessage } from './thread-page.ts'

/** The menu that was asked for, for as long as its message is there. */
export function MessageMenu({ chat }: { chat: OpenChat }) {
  const { messageId, anchor } = useStore(chat.menu)
  const { blocks, page } = useStore(chat.thread.view)
  if (!messageId || !anchor || page?.selection.active) return null
  const rows = blocks?.flatMap((block) => block.rows)
  const message = rows?.find(({ id }) => id === messageId)
  const Menu = message && isMessage(message) && bodyViewOf(chat.bodies, message).Menu
  return (
    Menu && (
      <Menu
        key={messageId}
        chat={chat}
        message={message}
        anchor={anchor}
        onClose={() => chat.menu.update({ messageId: undefined })}
      />
    )
  )
}
