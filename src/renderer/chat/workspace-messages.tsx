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
}

/** The chat of the conversation that the workspace has selected. */
export function WorkspaceMessages({ make, visible, ...place }: WorkspaceMessagesProps) {
  const chat = useController(() => createChat(place, make, painted))
  useEffect(() => chat?.thread.setVisible(visible), [chat, visible])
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
