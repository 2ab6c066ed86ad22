/*
 * Draws a modal question with a title, a text and two actions, and guards both ways out of it.
 * Closing, cancelling and, if allowed, a click on the backdrop all run through `cancel`; the
 * confirm button runs through `confirm`. Both functions look at `busy` and at a flag from
 * `useOnce`, which tells whether this question was already confirmed. The dialog doesn't close
 * itself: it reports to its owner, who stops rendering it or passes a `failure` to show.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { AppText, PrimaryButton } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { C, R } from '@quorl/ui-shared/theme'
import { type ReactNode, useId } from 'react'
import { DesktopModal } from './desktop-modal.tsx'
import { ContactCancelText, ContactConfirmText, WarningText } from './dialog-text.ts'
import { IconButton } from './icon-button.tsx'
import { useOnce } from './use-once.ts'
import { WORKSPACE_LOCALE } from './workspace-locale.ts'
import './desktop-confirm-dialog.css'

interface DesktopConfirmDialogProps {
  /** How the confirm action looks. */
  variant: 'regular' | 'warning' | 'danger'
  testId: string
  title: string
  description: string
  descriptionTestId?: string
  detail?: string
  /** What went wrong with the last try. */
  failure?: string
  /** Behind the actions, such as a host for toasts. */
  children?: ReactNode
  confirmLabel: string
  cancelLabel: string
  closeLabel: string
  confirmTestId?: string
  cancelTestId?: string
  /**
   * Disables all three buttons and also stops a cancel that comes from the modal or its backdrop.
   */
  busy?: boolean
  /** Of its texts. It decides the direction, too. */
  locale?: UiLocale
  /** Selectors of what takes the focus first, and of what gets it when its former place is gone. */
  initialFocus?: string
  returnFocus?: string
  /** Another key is another question: the dialog starts over. */
  targetKey?: unknown
  /** If given, each of its values can be confirmed once. */
  retryKey?: unknown
  cancelOnBackdrop?: boolean
  /** Leaves the title bar uncovered. */
  insetBackdrop?: boolean
  onConfirm: () => void
  onCancel: () => void
}

/**
 * The variant changes only the confirm button's colours here; the cancel button looks the same in
 * all three.
 */
const CONFIRM = {
  regular: { background: C.inkAccent, text: ContactConfirmText },
  warning: { background: C.dividerAlt, text: WarningText },
  danger: { background: C.danger, text: ContactConfirmText },
}

const BUTTON = { height: 36, radius: R.sm, fontSize: 14 }

/**
 * Unless the owner names another place, the focus starts on the cancel button, so a key pressed
 * too early doesn't confirm.
 */
export function DesktopConfirmDialog({
  variant,
  busy = false,
  locale = WORKSPACE_LOCALE,
  initialFocus = '[data-confirm-action=cancel] [role=button]',
  targetKey,
  retryKey,
  onConfirm,
  onCancel,
  ...props
}: DesktopConfirmDialogProps) {
  // The flag goes by both keys. After a failed try the owner has to pass a new `retryKey`, or the
  // dialog can be neither confirmed again nor cancelled.
  const submitted = useOnce(targetKey, retryKey)
  const titleId = useId()
  // Names the whole text block, so the detail and the failure belong to the dialog's description,
  // too.
  const textId = useId()
  const { background, text } = CONFIRM[variant]

  function cancel(): void {
    // Once confirmed, the question can't be cancelled, even before the owner has set `busy`. The
    // buttons don't look disabled in that moment; the call is just ignored.
    if (!busy && !submitted.done) onCancel()
  }

  function confirm(): void {
    if (busy || submitted.done) return
    // Without a `retryKey` the flag stays false, and only `busy` holds back a second press. With
    // `retryKey` 1 the first press sets it and the second one returns above. It is set before
    // `onConfirm`, so a call made from within that is stopped as well. Null counts as a given key.
    submitted.done = retryKey !== undefined
    onConfirm()
  }

  return (
    <DesktopModal
      initialFocus={initialFocus}
      fallbackFocus={props.returnFocus}
      targetKey={targetKey}
      insetBackdrop={props.insetBackdrop}
      onBackdrop={props.cancelOnBackdrop ? cancel : undefined}
      role="alertdialog"
      aria-busy={busy}
      aria-labelledby={titleId}
      aria-describedby={textId}
      className="confirm-dialog"
      {...languageOf(locale)}
      data-testid={props.testId}
      data-variant={variant}
      onCancel={cancel}
    >
      <header>
        <h2 id={titleId} dir="auto">
          {props.title}
        </h2>
        <IconButton
          label={props.closeLabel}
          icon={shellAsset('panelClose')}
          size={24}
          data-testid={`${props.testId}-close`}
          disabled={busy}
          onClick={cancel}
        />
      </header>
      <div
        id={textId}
        className="confirm-dialog-text"
        tabIndex={-1}
        data-testid={props.descriptionTestId}
      >
        <AppText as="p">{props.description}</AppText>
        {props.detail && <AppText as="p">{props.detail}</AppText>}
        {props.failure && (
          <AppText as="p" role="alert">
            {props.failure}
          </AppText>
        )}
      </div>
      <footer>
        <div data-confirm-action="cancel" data-disabled={busy} data-testid={props.cancelTestId}>
          <PrimaryButton
            {...BUTTON}
            label={props.cancelLabel}
            disabled={busy}
            style={{ background: C.dividerAlt }}
            textStyle={ContactCancelText}
            onPress={cancel}
          />
        </div>
        <div data-confirm-action="confirm" data-disabled={busy} data-testid={props.confirmTestId}>
          <PrimaryButton
            {...BUTTON}
            label={props.confirmLabel}
            disabled={busy}
            style={{ background }}
            textStyle={text}
            onPress={confirm}
          />
        </div>
      </footer>
      {props.children}
    </DesktopModal>
  )
}
