import { inOrder, wrapped } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import { ChatHeader } from './chat-header.tsx'
import { placeholderOf } from './chat-text.ts'
import { MessageComposer } from './message-composer.tsx'
import { MessagesViewport } from './messages-viewport.tsx'
import type { OpenChat } from './open-chat.ts'
import './messages-pane.css'

/** The frame of an open chat. What stands in it is the parts' concern. */
export function MessagesPane({ chat }: { chat: OpenChat }) {
  const { parts, place, thread } = chat
  const { conversation, onUnavailable } = place
  const { page, arrival } = useStore(thread.view)
  const { name, avatarUrl } = page?.header ?? conversation
  const writer = arrival?.author
  const header = (
    <ChatHeader
      {...conversation}
      name={name}
      avatarUrl={avatarUrl}
      onVoice={onUnavailable}
      onVideo={onUnavailable}
      onInfo={onUnavailable}
    />
  )

  return (
    <div className="messages-pane">
      {wrapped(
        header,
        parts.map((part) => part.header),
        { chat },
      )}
      {!page?.selection.active &&
        inOrder(
          parts.map((part) => part.banner),
          { chat },
        )}
      <MessagesViewport chat={chat} />
      <div role="status" className="messages-arrival">
        {arrival && (
          <p key={arrival.id}>
            {writer ? (writer.kind === 'member' ? writer.name : writer.code) : name}:{' '}
            {arrival.body.kind === 'text' ? arrival.body.text : placeholderOf(arrival.body)}
          </p>
        )}
      </div>
      {wrapped(
        <MessageComposer chat={chat} />,
        parts.map((part) => part.composer),
        { chat },
      )}
    </div>
  )
}
