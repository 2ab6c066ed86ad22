// biome-ignore-all lint/a11y/useSemanticElements: a list element could not hold its rows in blocks
import { memo } from 'react'
import { inOrder, type MenuAnchor } from '../product-ui/index.ts'
import { bodyViewOf } from './message-bodies.ts'
import { toMessageListMessage } from './message-list-projection.ts'
import { messageMenuTrigger } from './message-menu-trigger.ts'
import { hasFailed } from './message-meta.tsx'
import { MessageReplyQuote } from './message-reply-quote.tsx'
import type { OpenChat } from './open-chat.ts'
import type { MessageRow as Message } from './thread-page.ts'
import './message-row.css'

interface MessageRowProps {
  chat: OpenChat
  message: Message
  /** The row above, where that matters and is a message. */
  above?: Message
}

/** What stands around a message, whatever is in it. */
export const MessageRow = memo(function MessageRow({ chat, message, above }: MessageRowProps) {
  const { id, fromMe, body, actions } = message
  const { Bubble, Menu, isPlaceholder = false } = bodyViewOf(chat.bodies, message)
  const { reply } = toMessageListMessage(message)
  const isQuoting = reply !== undefined && !isPlaceholder
  const canOpen = Menu !== undefined && actions.length > 0 && !hasFailed(message)
  const beside = { chat, message, above }

  function openMenu(anchor: MenuAnchor): void {
    const { page } = chat.thread.view.get()
    if (page?.selection.active) return
    chat.opened.update({ 'message-menu': { messageId: id, anchor } })
  }

  return (
    <div role="listitem" className="message" data-message-id={id} data-mine={fromMe}>
      {inOrder(
        chat.parts.map((part) => part.besideMessage),
        beside,
      )}
      <div
        className="bubble"
        data-kind={body.kind}
        data-placeholder={isPlaceholder || undefined}
        data-failed={hasFailed(message)}
        data-quoting={isQuoting}
        {...messageMenuTrigger(canOpen ? openMenu : undefined)}
      >
        {isQuoting && <MessageReplyQuote reply={reply} />}
        <Bubble chat={chat} message={message} />
      </div>
      {!isPlaceholder &&
        inOrder(
          chat.parts.map((part) => part.belowMessage),
          beside,
        )}
    </div>
  )
})
