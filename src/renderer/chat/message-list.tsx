// biome-ignore-all lint/a11y/useSemanticElements: a list element could not hold its rows in blocks
import { Fragment, memo, startTransition, useEffect, useState } from 'react'
import type { ChatMessageView } from '../../bridge/chat/index.ts'
import { formatBubbleTime, formatDaySeparator, placeholderOf, sameDay } from './chat-text.ts'
import { type MessageBlock, newestOf } from './message-blocks.ts'
import { painted } from './painted.ts'
import { TextMessageBubble } from './text-message-bubble.tsx'
import './message-list.css'

/** A message of one line with the gap below it: the guess for rows that were never in sight. */
const ROW_HEIGHT = 40

interface MessageListProps {
  blocks: readonly MessageBlock[]
  /** When the present day began. The labels of the days change with it. */
  today: number
  onRetry: (messageId: string) => void
}

/** Nothing in here is drawn again while the user types, and of a new snapshot only what changed. */
export const MessageList = memo(function MessageList({ blocks, ...rest }: MessageListProps) {
  // The first picture holds what fills the window. The rest follows, and gives way to input.
  const [isWhole, setIsWhole] = useState(false)
  useEffect(() => void painted().then(() => startTransition(() => setIsWhole(true))), [])
  const drawn = isWhole ? blocks : newestOf(blocks, Math.ceil(innerHeight / ROW_HEIGHT))
  return (
    <div role="list" className="messages">
      {drawn.map(({ key, messages }, index) => (
        <Block
          key={key}
          messages={messages}
          timeBefore={drawn[index - 1]?.messages.at(-1)?.timestamp}
          {...rest}
        />
      ))}
    </div>
  )
})

interface BlockProps extends Omit<MessageListProps, 'blocks'> {
  messages: readonly ChatMessageView[]
  /** Of the message before its first, if there is one. */
  timeBefore?: number
}

const Block = memo(function Block({ messages, timeBefore, today, onRetry }: BlockProps) {
  // Guessed once: while a size in a row's surroundings is set anew, the engine holds no place.
  const [guess] = useState(`auto ${messages.length * ROW_HEIGHT}px`)
  return (
    <div className="message-block" style={{ containIntrinsicBlockSize: guess }}>
      {messages.map((message, index) => {
        const { id, timestamp } = message
        const before = messages[index - 1]?.timestamp ?? timeBefore
        const opensDay = before === undefined || !sameDay(before, timestamp)
        return (
          <Fragment key={id}>
            {opensDay && <p className="message-day">{formatDaySeparator(timestamp, today)}</p>}
            <Row message={message} onRetry={onRetry} />
          </Fragment>
        )
      })}
    </div>
  )
})

interface RowProps extends Pick<MessageListProps, 'onRetry'> {
  message: ChatMessageView
}

const Row = memo(function Row({ message, onRetry }: RowProps) {
  const { id, body } = message
  return (
    <div role="listitem" className="message" data-message-id={id} data-mine={message.fromMe}>
      {body.kind === 'text' ? (
        <TextMessageBubble message={message} text={body.text} onRetry={onRetry} />
      ) : (
        <div className="bubble" data-placeholder>
          {placeholderOf(body)}
          <span className="bubble-meta">{formatBubbleTime(message.timestamp)}</span>
        </div>
      )}
    </div>
  )
})
