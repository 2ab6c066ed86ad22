import { canFold, FoldableTextBody } from './foldable-text-body.tsx'
import { MentionedText } from './mentioned-text.tsx'
import { hasFailed, MessageMeta } from './message-meta.tsx'
import type { BubbleProps } from './open-chat.ts'

/** As wide as its text needs, with the time on the last line if there is room: the stylesheet's work. */
export function TextMessageBubble({ chat, message }: BubbleProps<'text'>) {
  const { text } = message.body
  const mentions = hasFailed(message) ? undefined : message.mentions
  const meta = <MessageMeta chat={chat} message={message} />
  if (canFold(text)) {
    return <FoldableTextBody key={text} text={text} mentions={mentions} meta={meta} />
  }
  return (
    <>
      <MentionedText text={text} mentions={mentions} />
      {meta}
    </>
  )
}
