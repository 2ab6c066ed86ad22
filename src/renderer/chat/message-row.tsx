// biome-ignore-all lint/a11y/useSemanticElements: a list element could not hold its rows in blocks
import { type MouseEvent, memo } from 'react'
import { inOrder } from '../product-ui/index.ts'
import { bodyViewOf } from './message-bodies.ts'
import { MessageCheck } from './message-check.tsx'
import { toMessageListMessage } from './message-list-projection.ts'
import { messageMenuTrigger } from './message-menu-trigger.ts'
import { hasFailed } from './message-meta.tsx'
import { MessageReactions } from './message-reactions.tsx'
import { MessageReplyQuote } from './message-reply-quote.tsx'
import type { OpenChat } from './open-chat.ts'
import type { MessageRow as Message } from './thread-page.ts'
import './message-row.css'

interface MessageRowProps {
  chat: OpenChat
  message: Message
  /** The row above, where that matters and is a message. */
  above?: Message
  /** Messages are being marked: nothing else can be done with this one. */
  isSelecting: boolean
}

/** What stands around a message, whatever is in it. */
export const MessageRow = memo(function MessageRow({
  chat,
  message,
  above,
  isSelecting,
}: MessageRowProps) {
  const { id, fromMe, body, actions, reactions } = message
  const { Bubble, Menu, isPlaceholder = false, isFile = false } = bodyViewOf(chat.bodies, message)
  const { reply } = toMessageListMessage(message)
  const isQuoting = reply !== undefined && !isPlaceholder
  const canOpen = Menu !== undefined && actions.length > 0

  const trigger =
    hasFailed(message) && !isFile
      ? {
          // Its mark opens the same menu by keyboard.
          onContextMenu(event: MouseEvent) {
            event.preventDefault()
            chat.openMenu(id, { kind: 'point', x: event.clientX, y: event.clientY })
          },
        }
      : messageMenuTrigger(canOpen ? (anchor) => chat.openMenu(id, anchor) : undefined, {
          isBeside: isFile,
        })

  return (
    <div
      role="listitem"
      className="message"
      data-message-id={id}
      data-mine={fromMe}
      data-selecting={isSelecting}
    >
      {isSelecting && <MessageCheck chat={chat} message={message} />}
      {inOrder(
        chat.parts.map((part) => part.besideMessage),
        { chat, message, above, isSelecting },
      )}
      <div
        className="bubble"
        data-kind={body.kind}
        data-placeholder={isPlaceholder || undefined}
        data-failed={hasFailed(message)}
        data-quoting={isQuoting}
        inert={isSelecting}
        {...trigger}
      >
        {isQuoting && <MessageReplyQuote reply={reply} />}
        <Bubble chat={chat} message={message} />
      </div>
      {!isPlaceholder && reactions.length > 0 && (
        <MessageReactions chat={chat} message={message} isInert={isSelecting} />
      )}
    </div>
  )
})
