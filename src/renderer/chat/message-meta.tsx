import { FailBang } from '@quorl/ui-shared/components'
import type { MouseEvent } from 'react'
import { formatBubbleTime, t } from './chat-text.ts'
import { MessageReceipt, type MessageReceiptProps } from './message-receipt.tsx'
import type { BubbleProps } from './open-chat.ts'

const MENU_GAP = 6

export const hasFailed = ({ fromMe, status }: BubbleProps['message']): boolean =>
  fromMe && status === 'failed'

interface MessageMetaProps extends BubbleProps, Pick<MessageReceiptProps, 'compactRead'> {
  /** In place of the time. */
  label?: string
}

/** When a message was written and how far it has come. One that has failed opens its menu here. */
export function MessageMeta({ chat, message, compactRead, label }: MessageMetaProps) {
  const { id, timestamp, editedAt, fromMe, status } = message

  /** Below the bubble, or above it, flush with its end. */
  function openMenu({ currentTarget }: MouseEvent): void {
    const bubble = currentTarget.closest('.bubble')
    if (!bubble) return
    const { left, right, top, bottom } = bubble.getBoundingClientRect()
    const box = { left, right, top: top - MENU_GAP, bottom: bottom + MENU_GAP }
    chat.openMenu(id, { kind: 'rect', ...box, align: 'right' })
  }

  if (hasFailed(message)) {
    return (
      <button
        type="button"
        className="bubble-meta bubble-failure"
        aria-haspopup="menu"
        onClick={openMenu}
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
      {label ?? formatBubbleTime(timestamp)}
      {fromMe && status && status !== 'failed' && (
        <MessageReceipt status={status} compactRead={compactRead} />
      )}
    </span>
  )
}
