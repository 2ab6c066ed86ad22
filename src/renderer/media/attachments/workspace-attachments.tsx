import { shellAsset } from '@quorl/ui-shared/assets'
import { formatFileNameForDisplay } from '@quorl/ui-shared/formatters'
import { type ClipboardEvent, type DragEvent, type ReactNode, useEffect, useState } from 'react'
import type { AttachmentDraft } from '../../../bridge/chat/index.ts'
import { attachmentErrorMessage, type OpenChat } from '../../chat/index.ts'
import { Picture, waitingText } from '../../product-ui/index.ts'
import { useStore } from '../../state/index.ts'
import { AttachmentButton } from './attachment-button.tsx'
import { AttachmentConfirmDialog } from './attachment-confirm-dialog.tsx'
import { attachmentText } from './attachment-text.ts'
import type { Attachments } from './attachments.ts'
import './workspace-attachments.css'

interface InChat {
  chat: OpenChat
  attachments: Attachments
}

/** The composer's button for files. */
export const AttachmentControl = ({ attachments }: Pick<InChat, 'attachments'>) => (
  <AttachmentButton disabled={useStore(attachments.blocked)} onPick={attachments.pick} />
)

function feedbackOf(draft: Exclude<AttachmentDraft, { status: 'closed' }>): ReactNode {
  const { status, plan, selection } = draft
  if (status === 'submitting' && plan.length > 1) return waitingText('正在按顺序发送附件…')
  if (status === 'failed') return attachmentErrorMessage(draft.error.code)
  const names = selection.rejected.map(({ name }) => formatFileNameForDisplay(name))
  return names.length > 0 && `${names.join('、')} 无法作为所选类型发送，已跳过。`
}

/** What the user has chosen, until it is sent. */
export function AttachmentDialog({ chat, attachments }: InChat) {
  const { page } = useStore(chat.thread.view)
  useStore(attachments.view)
  const draft = page?.attachments
  if (!draft || draft.status === 'closed' || draft.selection.items.length === 0) return null
  return (
    <AttachmentConfirmDialog
      key={draft.selection.selectionId}
      draft={draft}
      name={page.header.name}
      caption={attachments.captionOf(draft)}
      feedback={feedbackOf(draft)}
      onCaptionChange={attachments.setCaption}
      onCancel={attachments.cancel}
      onClose={attachments.leave}
      onSubmit={attachments.submit}
      onRestoreFocus={attachments.restore}
    />
  )
}

const hasFiles = ({ dataTransfer }: DragEvent): boolean => dataTransfer.types.includes('Files')

/** Whoever copies more has to hear that it is too much. */
const LONGEST_TEXT = 4 * 1024 * 1024

/** What was copied, if it is a text and nothing else. */
function copiedText(data: DataTransfer): string | undefined {
  const isText = data.types.every((type) => type === 'text/plain' || type === 'text/html')
  const text = isText ? data.getData('text/plain') : ''
  return text && text.length <= LONGEST_TEXT ? text : undefined
}

interface AroundChat extends Pick<InChat, 'attachments'> {
  children: ReactNode
}

/** Takes what is pasted where messages are written: files to send, or else a text. */
export function AttachmentPasteBoundary({
  chat: { field },
  attachments,
  children,
}: AroundChat & InChat) {
  function paste(event: ClipboardEvent): void {
    const { target } = event
    if (!(target instanceof HTMLTextAreaElement) || document.activeElement !== target) return
    if (event.defaultPrevented || attachments.blocked.get()) return
    event.preventDefault()
    const text = copiedText(event.clipboardData)
    // The program takes a moment to look, and whoever types on by then would lose a text.
    if (text) field.insert(text)
    else void attachments.paste(field.hold())
  }

  return (
    <div className="attachment-paste" onPasteCapture={paste}>
      {children}
    </div>
  )
}

/** The chat, as a place where files can be dropped. */
export function AttachmentDropZone({ attachments, children }: AroundChat) {
  const isBlocked = useStore(attachments.blocked)
  const [isOver, setIsOver] = useState(false)

  /** What the pointer was over may be gone by now, and then tells of nothing. */
  function leave({ currentTarget, relatedTarget: next }: DragEvent): void {
    if (!(next instanceof Node && currentTarget.contains(next))) setIsOver(false)
  }

  useEffect(() => {
    const reset = () => setIsOver(false)
    const listening = new AbortController()
    const options = { signal: listening.signal, capture: true }
    for (const type of ['blur', 'dragend', 'drop']) window.addEventListener(type, reset, options)
    window.addEventListener('keydown', ({ key }) => key === 'Escape' && reset(), options)
    return () => listening.abort()
  }, [])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files can be chosen by the button, too
    <div
      className="attachment-zone"
      data-desktop-file-drop={isBlocked ? undefined : 'enabled'}
      onDragEnter={(event) => {
        if (!hasFiles(event)) return
        event.preventDefault()
        if (!isBlocked) setIsOver(true)
      }}
      onDragOver={(event) => {
        if (!hasFiles(event)) return
        event.preventDefault()
        event.dataTransfer.dropEffect = isBlocked ? 'none' : 'copy'
      }}
      onDragLeave={leave}
      onDrop={(event) => {
        if (!hasFiles(event)) return
        event.preventDefault() // the bridge has taken the files
        event.stopPropagation()
        setIsOver(false)
      }}
    >
      {children}
      {isOver && !isBlocked && (
        <div role="status" className="attachment-drop">
          <Picture {...shellAsset('attachmentDrop')} />
          <strong>{attachmentText.dropTitle}</strong>
          <p>{attachmentText.dropDescription}</p>
        </div>
      )}
    </div>
  )
}
