import type { ReplyQuote } from '../../bridge/chat/index.ts'
import { t } from './chat-text.ts'
import './message-reply-quote.css'

/** What a message answers to, at the top of its bubble. */
export function MessageReplyQuote({ reply }: { reply: ReplyQuote }) {
  const author = reply.author || t('引用')
  const summary = reply.summary || t('消息')
  return (
    <blockquote className="reply-quote">
      <p title={author}>{author}</p>
      <p title={summary}>{summary}</p>
    </blockquote>
  )
}
