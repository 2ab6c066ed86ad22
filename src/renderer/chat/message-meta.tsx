import { FailBang } from '@quorl/ui-shared/components'
import { chatText, formatBubbleTime, t } from './chat-text.ts'
import type { BubbleProps } from './message-bodies.ts'
import { MessageReceipt } from './message-receipt.tsx'

export const hasFailed = ({ fromMe, status }: BubbleProps['message']): boolean =>
  fromMe && status === 'failed'

/** When a message was written and how far it has come. One that has failed can be sent again. */
export function MessageMeta({ chat, message }: BubbleProps) {
  const { id, timestamp, editedAt, fromMe, status } = message
  if (hasFailed(message)) {
    return (
      <button
        type="button"
        className="bubble-meta bubble-failure"
        title={chatText.resend}
        onClick={() => chat.thread.retry(id)}
      >
        <span>
          <FailBang h={8} />
        </span>
        {t('发送失败')}
      </button>
    )
  }
  return (
    <span className="bubble-meta">
      {editedAt !== undefined && `${t('已编辑')} `}
      {formatBubbleTime(timestamp)}
      {fromMe && status && status !== 'failed' && <MessageReceipt status={status} />}
    </span>
  )
}
