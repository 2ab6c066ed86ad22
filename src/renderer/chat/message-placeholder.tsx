import { formatBubbleTime, placeholderOf } from './chat-text.ts'
import type { BubbleProps } from './open-chat.ts'

/** Stands for a message that can't be drawn. */
export const OtherMessagePlaceholder = ({ message }: BubbleProps) => (
  <>
    {placeholderOf(message.body)}
    <span className="bubble-meta">{formatBubbleTime(message.timestamp)}</span>
  </>
)
