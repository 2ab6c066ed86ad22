import { FailBang } from '@quorl/ui-shared/components'
import type { ChatMessageView } from '../../bridge/chat/index.ts'
import { chatText, formatBubbleTime, t } from './chat-text.ts'
import { canFold, FoldableText } from './foldable-text.tsx'
import { MessageReceipt } from './message-receipt.tsx'
import { MessageReplyQuote } from './message-reply-quote.tsx'
import './text-message-bubble.css'

interface TextMessageBubbleProps {
  message: ChatMessageView
  text: string
  /** Sends a message again that has failed. */
  onRetry: (messageId: string) => void
}

/** As wide as its text needs, with the time on the last line if there is room: the stylesheet's work. */
export function TextMessageBubble({ message, text, onRetry }: TextMessageBubbleProps) {
  const { id, fromMe, status, reply } = message
  const hasFailed = fromMe && status === 'failed'

  const meta = hasFailed ? (
    <button
      type="button"
      className="bubble-meta bubble-failure"
      title={chatText.resend}
      onClick={() => onRetry(id)}
    >
      <span>
        <FailBang h={8} />
      </span>
      {t('发送失败')}
    </button>
  ) : (
    <span className="bubble-meta">
      {message.editedAt !== undefined && `${t('已编辑')} `}
      {formatBubbleTime(message.timestamp)}
      {fromMe && status && status !== 'failed' && <MessageReceipt status={status} />}
    </span>
  )

  return (
    <div className="bubble" data-failed={hasFailed} data-quoting={reply !== undefined}>
      {reply && <MessageReplyQuote reply={reply} />}
      {canFold(text) ? (
        <FoldableText key={text} text={text} meta={meta} />
      ) : (
        <>
          {text}
          {meta}
        </>
      )}
    </div>
  )
}
