/*
 * Shows a modal notice with a title, a text and a single button. Cancelling the modal and pressing
 * the button run the same handler, and nothing here closes the dialog: the caller has to stop
 * rendering it.
 */
import { AppText, PrimaryButton } from '@quorl/ui-shared/components'
import { R } from '@quorl/ui-shared/theme'
import { useId } from 'react'
import { DesktopDialogConfirmText, DesktopModal } from '../product-ui/index.ts'
import './message-notice-dialog.css'

interface MessageNoticeDialogProps {
  testId?: string
  title: string
  message: string
  confirmLabel: string
  /** The only way out, also by Escape. */
  onConfirm: () => void
}

export function MessageNoticeDialog({
  testId,
  title,
  message,
  confirmLabel,
  onConfirm,
}: MessageNoticeDialogProps) {
  // Generated ids tie the title and the text to the dialog for screen readers, and keep two
  // notices from sharing an id.
  const titleId = useId()
  const textId = useId()
  return (
    <DesktopModal
      initialFocus="[role=button]"
      role="alertdialog"
      aria-labelledby={titleId}
      aria-describedby={textId}
      className="message-notice"
      data-testid={testId}
      onCancel={onConfirm}
    >
      <h2 id={titleId}>{title}</h2>
      <AppText as="p" id={textId}>
        {message}
      </AppText>
      <PrimaryButton
        label={confirmLabel}
        height={36}
        radius={R.sm}
        fontSize={14}
        textStyle={DesktopDialogConfirmText}
        onPress={onConfirm}
      />
    </DesktopModal>
  )
}
