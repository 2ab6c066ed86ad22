import { Fragment, useEffect } from 'react'
import { inOrder, wrapped } from '../product-ui/index.ts'
import { useController } from '../state/index.ts'
import { createChat } from './chat.ts'
import type { ChatPlace } from './chat-place.ts'
import { MessagesPane } from './messages-pane.tsx'
import { CHAT_LAYERS, type ChatMake, type OpenChat } from './open-chat.ts'
import { painted } from './painted.ts'

interface WorkspaceMessagesProps extends ChatPlace {
  make: ChatMake
  /** Whether the user sees it, or something else of the workspace stands before it. */
  visible: boolean
  /** Each new value but 0 says that the user has opened it, or come back to it. */
  openings: number
}

/** The chat of the conversation that the workspace has selected. */
export function WorkspaceMessages({ make, visible, openings, ...place }: WorkspaceMessagesProps) {
  const chat = useController(() => createChat(place, make, painted))
  useEffect(() => chat?.thread.setVisible(visible), [chat, visible])

  // Whoever opens a chat writes next, unless something else has the focus before the composer can.
  useEffect(() => {
    if (!chat || openings === 0) return
    const settle = () => chat.thread.setJustOpened(false)
    chat.thread.setJustOpened(true)
    document.addEventListener('focusin', settle, { once: true })
    return () => document.removeEventListener('focusin', settle)
  }, [chat, openings])

  return chat && <Layers chat={chat} />
}

function Layers({ chat }: { chat: OpenChat }) {
  const pane = wrapped(
    <MessagesPane chat={chat} />,
    chat.parts.map((part) => part.pane),
    { chat },
  )
  return CHAT_LAYERS.map((layer) => (
    <Fragment key={layer}>
      {layer === 'pane'
        ? pane
        : inOrder(
            chat.parts.map(({ layers }) => layers?.[layer]),
            { chat },
          )}
    </Fragment>
  ))
}
