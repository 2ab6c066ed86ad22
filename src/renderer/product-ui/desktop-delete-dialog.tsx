/*
 * Draws a modal that asks before deleting, in one of two forms. The plain form has a bare title
 * and can be cancelled at any time. With `contact` it gets a heading with a close button, larger
 * buttons, an optional toast and a backdrop that cancels, and it holds the user while its owner is
 * at work. In both forms a flag from `useOnce` lets a confirmation through once, and the owner has
 * to take the dialog away.
 */
import { AppText, PrimaryButton } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { C, R } from '@quorl/ui-shared/theme'
import { type ReactNode, useId } from 'react'
import { DesktopDialogHeading } from './desktop-dialog-heading.tsx'
import { DesktopModal } from './desktop-modal.tsx'
import {
  ContactCancelText,
  ContactConfirmText,
  DesktopDialogCancelText,
  DesktopDialogConfirmText,
} from './dialog-text.ts'
import { useOnce } from './use-once.ts'
import { WORKSPACE_LOCALE } from './workspace-locale.ts'
import './desktop-delete-dialog.css'

interface DesktopDeleteDialogProps {
  /** Another key is another question: the dialog starts over. */
  targetKey: unknown
  title: string
  description?: string
  cancelLabel: string
  deleteLabel: string
  /**
   * The one prop that disables the delete button. `contact.busy` disables the cancel button and
   * the heading's close button instead.
   */
  canDelete: boolean
  /** Of its texts. It decides the direction, too. */
  locale?: UiLocale
  testId?: string
  className?: string
  /** Selector of what gets the focus when its former place is gone. */
  fallbackFocus?: string
  confirmColor?: string
  /** Gives the dialog a heading with a close button, and lets it wait for its owner. */
  contact?: { closeLabel: string; busy: boolean; retryKey?: unknown; toast?: ReactNode }
  onConfirm: () => void
  onCancel: () => void
}

/**
 * Whether `contact` is given picks the look; there is no separate prop for it, so the look and the
 * behaviour can't drift apart.
 */
const LOOKS = {
  plain: {
    button: { height: 36, radius: R.sm, fontSize: 14 },
    cancelText: DesktopDialogCancelText,
    confirmText: DesktopDialogConfirmText,
  },
  contact: {
    button: { height: 44, radius: R.md, fontSize: 15 },
    cancelText: ContactCancelText,
    confirmText: ContactConfirmText,
  },
}

/** Asks before something is lost. Confirming works once. */
export function DesktopDeleteDialog({
  targetKey,
  title,
  description,
  canDelete,
  locale = WORKSPACE_LOCALE,
  className = '',
  fallbackFocus,
  confirmColor = C.danger,
  contact,
  onConfirm,
  onCancel,
  ...props
}: DesktopDeleteDialogProps) {
  // The flag is tied to these values. In the contact form, a try that failed needs a new
  // `retryKey` before the same question can be confirmed or cancelled again.
  const submitted = useOnce(targetKey, fallbackFocus, contact?.retryKey)
  const titleId = useId()
  // Handed to the modal only if there is a description, as otherwise no element would carry this
  // id.
  const textId = useId()
  const { button, cancelText, confirmText } = LOOKS[contact ? 'contact' : 'plain']

  function cancel(): void {
    // The plain form lets every cancel through, even after a confirmation. With `contact`, either
    // `busy` or the flag is enough to stop it, whether it comes from a button, the backdrop or the
    // modal.
    if (!contact || !(contact.busy || submitted.done)) onCancel()
  }

  function confirm(): void {
    // A press while `canDelete` is false doesn't use up the one confirmation, so the same dialog
    // can still confirm later.
    if (!canDelete || submitted.done) return
    // Set before the owner is told, so that a quick second press finds it even if nothing has been
    // rendered in between.
    submitted.done = true
    onConfirm()
  }

  return (
    <DesktopModal
      initialFocus="[data-delete-cancel] [role=button]"
      fallbackFocus={fallbackFocus}
      targetKey={targetKey}
      insetBackdrop={contact !== undefined}
      onBackdrop={contact && cancel}
      role="alertdialog"
      aria-busy={contact?.busy}
      aria-labelledby={titleId}
      aria-describedby={description && textId}
      className={`desktop-delete-dialog ${contact ? 'desktop-contact-dialog' : ''} ${className}`}
      {...languageOf(locale)}
      data-testid={props.testId}
      onCancel={cancel}
    >
      {contact ? (
        <DesktopDialogHeading {...contact} titleId={titleId} title={title} onClose={cancel} />
      ) : (
        <h2 id={titleId}>{title}</h2>
      )}
      {description && (
        <AppText as="p" id={textId}>
          {description}
        </AppText>
      )}
      <footer>
        <div data-delete-cancel>
          <PrimaryButton
            {...button}
            label={props.cancelLabel}
            disabled={contact?.busy}
            style={{ background: C.dividerAlt }}
            textStyle={cancelText}
            onPress={cancel}
          />
        </div>
        <div>
          <PrimaryButton
            {...button}
            label={props.deleteLabel}
            disabled={!canDelete}
            style={{ background: confirmColor }}
            textStyle={confirmText}
            onPress={confirm}
          />
        </div>
      </footer>
      {contact?.toast}
    </DesktopModal>
  )
}
