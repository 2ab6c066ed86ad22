import { shellAsset } from '@quorl/ui-shared/assets'
import { PrimaryButton } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import { type ReactNode, useId } from 'react'
import { DesktopDialogHeading } from './desktop-dialog-heading.tsx'
import { DesktopModal } from './desktop-modal.tsx'
import { ContactCancelText, ContactConfirmText } from './dialog-text.ts'
import { IconButton } from './icon-button.tsx'
import { useScrollIndicators } from './scroll-indicators.ts'
import './desktop-dialog.css'

interface DialogButton {
  label: string
  testId?: string
  disabled?: boolean
  onPress: () => void
}

interface DesktopDialogProps {
  title: string
  bold?: boolean
  /** Beside the title: a count, or a button. */
  titleAside?: ReactNode
  /** Leads to where the user came from. */
  back?: { label: string; onPress: () => void }
  closeLabel: string
  /** Of its texts. It decides the direction, too. */
  locale: UiLocale
  /** Selectors of what takes the focus first, and of what gets it when its former place is gone. */
  initialFocus: string
  returnFocus?: string
  className?: string
  testId?: string
  /** The id of what describes it. */
  describedBy?: string
  /** It can't be left now. Its buttons say for themselves whether they can be pressed. */
  busy?: boolean
  cancelOnBackdrop?: boolean
  /** The footer has one of them, both or none. */
  secondary?: DialogButton
  primary?: DialogButton
  children?: ReactNode
  onClose: () => void
}

/** A dialog in which something is chosen or filled in. Its owner takes it away. */
export function DesktopDialog({
  title,
  bold,
  titleAside,
  back,
  closeLabel,
  locale,
  initialFocus,
  returnFocus,
  className = '',
  testId,
  describedBy,
  busy = false,
  cancelOnBackdrop = false,
  secondary,
  primary,
  children,
  onClose,
}: DesktopDialogProps) {
  const titleId = useId()

  function leave(): void {
    if (!busy) onClose()
  }

  return (
    <DesktopModal
      className={`desktop-dialog ${className}`}
      initialFocus={initialFocus}
      fallbackFocus={returnFocus}
      insetBackdrop
      aria-labelledby={titleId}
      aria-describedby={describedBy}
      aria-busy={busy}
      {...languageOf(locale)}
      data-testid={testId}
      onCancel={leave}
      onBackdrop={cancelOnBackdrop ? leave : undefined}
      onScrollCapture={useScrollIndicators()}
    >
      <DesktopDialogHeading
        titleId={titleId}
        title={title}
        bold={bold}
        closeLabel={closeLabel}
        closeTestId={testId && `${testId}-close`}
        busy={busy}
        before={
          back && (
            <IconButton
              className="dialog-back"
              label={back.label}
              icon={shellAsset('groupMuteBack')}
              disabled={busy}
              onClick={back.onPress}
            />
          )
        }
        after={titleAside}
        onClose={leave}
      />
      {children}
      {(secondary || primary) && (
        <footer>
          {secondary && <FooterButton {...secondary} isSecondary />}
          {primary && <FooterButton {...primary} />}
        </footer>
      )}
    </DesktopModal>
  )
}

interface FooterButtonProps extends DialogButton {
  isSecondary?: boolean
}

const FooterButton = ({ testId, isSecondary = false, ...button }: FooterButtonProps) => (
  <div data-testid={testId} data-disabled={button.disabled} data-secondary={isSecondary}>
    <PrimaryButton
      {...button}
      height={44}
      radius={R.md}
      fontSize={15}
      textStyle={isSecondary ? ContactCancelText : ContactConfirmText}
    />
  </div>
)
