import type { ReplyQuote } from '../../bridge/chat/index.ts'
import './message-reply-quote.css'

/** What a message answers to, at the top of its bubble. */
export const MessageReplyQuote = ({ reply: { author, summary } }: { reply: ReplyQuote }) => (
  <blockquote className="reply-quote">
    <p title={author} data-lines="one">
      {author}
    </p>
    <p title={summary} data-lines="one">
      {summary}
    </p>
  </blockquote>
)
