import { shellAsset } from '@quorl/ui-shared/assets'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { C } from '@quorl/ui-shared/theme'
import { useId } from 'react'
import { DesktopDeleteDialog, DesktopModal, DialogToast, type Toasts } from '../product-ui/index.ts'
import { latest, useStore } from '../state/index.ts'
import type { Accounts } from './accounts.ts'
import type { AccountsText } from './accounts-text.ts'
import './account-switch-overlay.css'

interface AccountSwitchOverlayProps {
  control: Accounts
  toasts: Toasts
  labels: AccountsText
  locale: UiLocale
}

/** What the main process asks about the accounts, and what it does with them. */
export function AccountSwitchOverlay({
  control,
  toasts,
  labels,
  locale,
}: AccountSwitchOverlayProps) {
  const { dialog, identities } = useStore(control.view)
  const { request } = useStore(toasts.view)
  if (dialog.kind === 'none' || dialog.kind === 'device-removed') return null
  const isWorking = dialog.kind === 'working'
  const row = latest(identities)?.find(({ id }) => id === dialog.identityId)
  const name = row?.title ?? (isWorking ? dialog.fallbackTitle : undefined) ?? ''

  if (isWorking && dialog.action !== 'remove') {
    const title = dialog.action === 'switch' ? labels.switching : labels.signingOut
    return <Switching title={title} name={name} locale={locale} />
  }

  const question = {
    targetKey: dialog.identityId,
    locale,
    cancelLabel: labels.cancel,
    canDelete: !isWorking,
    contact: {
      closeLabel: labels.close,
      busy: isWorking,
      retryKey: request?.id,
      toast: <DialogToast toasts={toasts} locale={locale} />,
    },
    onCancel: () => void control.cancel(),
    onConfirm: () => void control.confirm(),
  }
  if (dialog.kind === 'reauth-required') {
    return (
      <DesktopDeleteDialog
        {...question}
        key={dialog.kind}
        testId="account-switch-confirm"
        title={labels.reauth}
        description={labels.expiredIdentity(name)}
        deleteLabel={labels.goLogin}
        confirmColor={C.inkAccent}
      />
    )
  }
  if (dialog.kind === 'pending-transfers') {
    return (
      <DesktopDeleteDialog
        {...question}
        key={dialog.kind}
        testId="account-switch-confirm"
        title={labels.transferTitle}
        description={labels.transferBody}
        deleteLabel={labels.continueAction}
      />
    )
  }
  // From the question to the end of the removal it is the same dialog.
  return (
    <DesktopDeleteDialog
      {...question}
      key="remove"
      className="account-remove"
      testId="account-remove-confirm"
      title={labels.removeIdentity}
      description={labels.removeBody}
      deleteLabel={labels.remove}
    />
  )
}

interface SwitchingProps {
  title: string
  name: string
  locale: UiLocale
}

/** Stays until the account has been left. */
function Switching({ title, name, locale }: SwitchingProps) {
  const titleId = useId()
  return (
    <DesktopModal
      className="account-switching"
      initialFocus="[role=status]"
      insetBackdrop
      aria-labelledby={titleId}
      aria-busy
      {...languageOf(locale)}
      data-testid="account-switch-working"
      onCancel={() => {}}
    >
      <span>
        <img src={shellAsset('accountSwitchRing').src} alt="" draggable={false} />
      </span>
      <div role="status" aria-live="polite" tabIndex={-1}>
        <p id={titleId}>{title}</p>
        {name && (
          <p>
            「<bdi>{name}</bdi>」
          </p>
        )}
      </div>
    </DesktopModal>
  )
}
