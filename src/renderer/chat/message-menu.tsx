import { useState } from 'react'
import { bodyViewOf } from './message-bodies.ts'
import { MessageFailureMenu } from './message-failure-menu.tsx'
import { hasFailed } from './message-meta.tsx'
import type { MessageMenuProps, OpenChat } from './open-chat.ts'
import { useOpenedMessage } from './use-opened-message.ts'

/** The menu that was asked for. */
export function MessageMenu({ chat }: { chat: OpenChat }) {
  const { message, anchor } = useOpenedMessage(chat, 'message-menu') ?? {}
  return (
    message &&
    anchor && (
      <MenuOf
        key={message.id}
        chat={chat}
        message={message}
        anchor={anchor}
        onClose={() => chat.opened.update({ 'message-menu': undefined })}
      />
    )
  )
}

/** It stays what it was when it opened: nothing else may come under the pointer. */
function MenuOf(props: MessageMenuProps) {
  const { chat, message } = props
  const [isForFailure] = useState(() => hasFailed(message))
  const { Menu, isFile = false } = bodyViewOf(chat.bodies, message)
  const Shown = isForFailure && !isFile ? MessageFailureMenu : Menu
  return Shown && <Shown {...props} />
}
