import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import type { AttachmentDraft } from '../../../bridge/chat/index.ts'
import { t } from '../../chat/index.ts'
import { DesktopDialog, isEnter, WORKSPACE_LOCALE } from '../../product-ui/index.ts'
import { AttachmentItem } from './attachment-item.tsx'
import { attachmentText } from './attachment-text.ts'
import './attachment-confirm-dialog.css'

interface AttachmentConfirmDialogProps {
  draft: Exclude<AttachmentDraft, { status: 'closed' }>
  /** To whom they go. */
  name: string
  caption: string
  feedback?: ReactNode
  onCaptionChange: (text: string) => void
  /** Sends no more of them. */
  onCancel: () => void
  onClose: () => void
  /** Completes once they are in the chat, or can't be. */
  onSubmit: () => Promise<void>
  onRestoreFocus: () => void
}

/** Shows the files as they will be sent, and asks for some words to go with them. */
export function AttachmentConfirmDialog({
  draft,
  name,
  caption,
  feedback,
  onCaptionChange,
  onCancel,
  onClose,
  onSubmit,
  onRestoreFocus,
}: AttachmentConfirmDialogProps) {
  const { selection, plan, status } = draft
  const isBusy = status === 'submitting'
  const isPressed = useRef(false)
  const items = new Map(selection.items.map((item) => [item.id, item]))
  const canSubmit =
    plan.length > 0 &&
    plan.every(({ attachmentIds: ids }) => ids.length > 0 && ids.every((id) => items.has(id)))
  const isClipboard = selection.source === 'paste-image'
  const label = isClipboard ? attachmentText.optionalCaption : t('添加说明')

  const restore = useEffectEvent(onRestoreFocus)
  useEffect(() => () => restore(), [])

  async function submit(): Promise<void> {
    if (isBusy || !canSubmit || isPressed.current) return
    isPressed.current = true
    await onSubmit()
    isPressed.current = false
  }

  return (
    <DesktopDialog
      className="attachment-dialog"
      title={attachmentText.title(name)}
      bold
      closeLabel={t('关闭')}
      locale={WORKSPACE_LOCALE}
      initialFocus="input"
      secondary={{ label: t('取消'), onPress: onCancel }}
      primary={{ label: t('发送'), disabled: isBusy || !canSubmit, onPress: () => void submit() }}
      onClose={onClose}
    >
      {feedback && (
        <p role="status" className="attachment-feedback">
          {feedback}
        </p>
      )}
      <div className="attachment-groups">
        {plan.map(({ id, kind, attachmentIds }) => (
          <ul key={id} data-kind={kind}>
            {attachmentIds.map((attachmentId) => {
              const item = items.get(attachmentId)
              return (
                item && (
                  <AttachmentItem key={attachmentId} item={item} clipboardImage={isClipboard} />
                )
              )
            })}
          </ul>
        ))}
      </div>
      <input
        type="text"
        aria-label={label}
        placeholder={label}
        value={caption}
        disabled={isBusy}
        onChange={(event) => onCaptionChange(event.target.value)}
        onKeyDown={(event) => {
          if (isEnter(event)) void submit()
        }}
      />
    </DesktopDialog>
  )
}
