import { memo } from 'react'
import type { ChatMessageView } from '../../bridge/index.ts'
import { formatBubbleTime, formatDaySeparator, t } from './chat-text.ts'
import { TextMessageBubble } from './text-message-bubble.tsx'
import './message-list.css'

interface MessageListProps {
  messages: readonly ChatMessageView[]
  onRetry: (messageId: string) => void
}

/** A label for each message that opens a day. */
function dayLabels(messages: readonly ChatMessageView[]): (string | undefined)[] {
  let from = 0
  let until = 0
  return messages.map(({ timestamp }) => {
    if (from <= timestamp && timestamp < until) return undefined
    from = new Date(timestamp).setHours(0, 0, 0, 0)
    until = new Date(timestamp).setHours(24, 0, 0, 0)
    return formatDaySeparator(timestamp)
  })
}

/** Nothing in here is drawn again while the user types, and of a new snapshot only what changed. */
export const MessageList = memo(function MessageList({ messages, onRetry }: MessageListProps) {
  const labels = dayLabels(messages)
  return (
    <ol className="messages">
      {messages.map((message, index) => (
        <MessageRow key={message.id} message={message} dayLabel={labels[index]} onRetry={onRetry} />
      ))}
    </ol>
  )
})

interface MessageRowProps {
  message: ChatMessageView
  dayLabel?: string
  onRetry: (messageId: string) => void
}

const MessageRow = memo(function MessageRow({ message, dayLabel, onRetry }: MessageRowProps) {
  const { id, body } = message
  return (
    <li className="message" data-message-id={id} data-mine={message.fromMe}>
      {dayLabel && <p className="day">{dayLabel}</p>}
      {body.kind === 'text' ? (
        <TextMessageBubble message={message} text={body.text} onRetry={onRetry} />
      ) : (
        <div className="bubble">
          {placeholderOf(body)}
          <span className="bubble-meta">{formatBubbleTime(message.timestamp)}</span>
        </div>
      )}
    </li>
  )
})

/** For a message that can't be drawn. */
export const placeholderOf = ({ kind }: ChatMessageView['body']): string =>
  t(kind === 'undecryptable' ? '无法解密' : '暂不支持')
