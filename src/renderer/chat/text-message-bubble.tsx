import { canFold, FoldableTextBody } from './foldable-text-body.tsx'
import type { BubbleProps } from './message-bodies.ts'
import { MessageMeta } from './message-meta.tsx'

/** As wide as its text needs, with the time on the last line if there is room: the stylesheet's work. */
export function TextMessageBubble({ chat, message }: BubbleProps<'text'>) {
  const { text } = message.body
  const meta = <MessageMeta chat={chat} message={message} />
  if (canFold(text)) return <FoldableTextBody key={text} text={text} meta={meta} />
  return (
    <>
      {text}
      {meta}
    </>
  )
}
