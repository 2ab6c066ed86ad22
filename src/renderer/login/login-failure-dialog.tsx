/*
 * Shows a failure as a modal with a title, a message and one button, which calls onDismiss. Tab is
 * caught on its way down, so that focus stays on that button. With stays set, the modal's cancel
 * request gets an empty handler instead of onDismiss.
 */
import { PrimaryButton } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import type { KeyboardEvent } from 'react'
import { DesktopModal } from '../product-ui/index.ts'
import './login-failure-dialog.css'

interface LoginFailureDialogProps {
  title: string
  message: string
  confirm: string
  locale: UiLocale
  testId?: string
  /** Only the button ends it. */
  stays?: boolean
  onDismiss: () => void
}

/** The engine would lead from the only button to nothing. */
function stayOnButton(event: KeyboardEvent<HTMLDialogElement>): void {
  // Shift+Tab reports the same key, so both directions are held; other keys, such as Enter, pass
  // through.
  if (event.key !== 'Tab') return
  event.preventDefault()
  event.currentTarget.querySelector<HTMLElement>('[role=button]')?.focus()
}

export const LoginFailureDialog = ({
  title,
  message,
  confirm,
  locale,
  testId,
  stays = false,
  onDismiss,
}: LoginFailureDialogProps) => (
  <DesktopModal
    className="login-failure"
    initialFocus="[role=button]"
    insetBackdrop
    aria-labelledby="failure-title"
    aria-describedby="failure-message"
    {...languageOf(locale)}
    data-testid={testId}
    onKeyDownCapture={stayOnButton}
    onCancel={stays ? () => {} : onDismiss}
  >
    <h2 id="failure-title">{title}</h2>
    <p id="failure-message">{message}</p>
    <PrimaryButton label={confirm} height={44} radius={R.md} fontSize={15} onPress={onDismiss} />
  </DesktopModal>
)
