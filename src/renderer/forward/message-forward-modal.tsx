import { PrimaryButton } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { C } from '@quorl/ui-shared/theme'
import { type ReactNode, useId } from 'react'
import type { ForwardTarget } from '../../bridge/chat/index.ts'
import { DesktopDialogHeading, DesktopModal, ProfileAvatar } from '../product-ui/index.ts'
import './message-forward-modal.css'

interface MessageForwardModalProps {
  kind: 'choose' | 'result'
  title: string
  closeLabel: string
  /** Of its texts. It decides the direction, too. */
  locale: UiLocale
  /** A selector of what takes the focus first. */
  initialFocus?: string
  /** A selector of where the focus goes if what had it before is gone. */
  returnFocus?: string
  children: ReactNode
  footer: ReactNode
  onClose: () => void
}

export function MessageForwardModal({
  kind,
  title,
  closeLabel,
  locale,
  initialFocus = '.dialog-heading button',
  returnFocus = '.desktop-messages-viewport',
  children,
  footer,
  onClose,
}: MessageForwardModalProps) {
  const titleId = useId()
  return (
    <DesktopModal
      className="forward-modal"
      data-kind={kind}
      aria-labelledby={titleId}
      {...languageOf(locale)}
      initialFocus={initialFocus}
      fallbackFocus={returnFocus}
      onCancel={onClose}
    >
      <DesktopDialogHeading
        titleId={titleId}
        title={title}
        bold
        closeLabel={closeLabel}
        onClose={onClose}
      />
      {children}
      <footer>{footer}</footer>
    </DesktopModal>
  )
}

interface MessageForwardButtonsProps {
  secondary: string
  primary: string
  disabled: boolean
  onSecondary: () => void
  onPrimary: () => void
}

const BUTTON = { height: 36, radius: 8, fontSize: 14 }

export const MessageForwardButtons = ({
  secondary,
  primary,
  disabled,
  onSecondary,
  onPrimary,
}: MessageForwardButtonsProps) => (
  <>
    <PrimaryButton
      {...BUTTON}
      label={secondary}
      variant="muted"
      textStyle={{ color: C.ink }}
      onPress={onSecondary}
    />
    <PrimaryButton {...BUTTON} label={primary} disabled={disabled} onPress={onPrimary} />
  </>
)

/** Round for a person, and for somebody who is not known any more. */
export const MessageForwardAvatar = ({ target }: { target?: ForwardTarget }) => (
  <ProfileAvatar
    url={target?.avatarUrl}
    name={target?.name}
    size={36}
    radius={target && target.kind !== 'direct' ? 9 : undefined}
  />
)
