import { loginText, type UiLocale } from '@quorl/ui-shared/i18n'
import { useLayoutEffect } from 'react'
import {
  ExternalLoginPage,
  LoginFailureDialog,
  LoginLayout,
  PairLoginMethods,
  PairLoginQrCard,
} from '../login/index.ts'
import { useStore } from '../state/index.ts'
import type { AccountLogin } from './account-login.ts'
import type { AccountsText } from './accounts-text.ts'
import './account-login-pane.css'

interface AccountLoginPaneProps {
  login: AccountLogin
  locale: UiLocale
}

interface AccountLoginTitleProps {
  login: AccountLogin
  labels: AccountsText
  /** The pane below has changed, perhaps under the user's hands. */
  onShown: () => void
}

/** Stands above the pane: the way that is being taken, as long as it matters. */
export function AccountLoginTitle({
  login,
  labels: { addIdentity, signInWith },
  onShown,
}: AccountLoginTitleProps) {
  const { channel, external } = useStore(login.view)
  useLayoutEffect(onShown)
  const isRestored =
    external.phase === 'password' ||
    (external.phase === 'failed' && external.reason === 'restore-failed')
  return channel && !isRestored ? signInWith[channel] : addIdentity
}

/** The account's phone scans a code, or the user takes another way. */
function AccountLoginEntry({ login, locale }: AccountLoginPaneProps) {
  const { pair } = useStore(login.view)
  const labels = loginText(locale)
  return (
    <LoginLayout
      locale={locale}
      footer={
        <PairLoginMethods
          label={labels.pair.otherMethods}
          appleUnavailableHint={
            login.isAppleAvailable ? undefined : labels.browser.appleUnavailable
          }
          onOtherLogin={login.choose}
        />
      }
    >
      <div className="account-login" data-testid="account-login-entry">
        <PairLoginQrCard login={pair} labels={labels.pair} onRefresh={login.refresh} />
        <p>{labels.pair.scan}</p>
        <p>{labels.pair.scanHint}</p>
      </div>
      {pair.failureOpen && (
        <LoginFailureDialog
          title={labels.pair.failureTitle}
          message={labels.pair.failureFallback}
          confirm={labels.pair.confirm}
          locale={locale}
          onDismiss={login.dismissFailure}
        />
      )}
    </LoginLayout>
  )
}

/** The way that the user has chosen. */
const AccountAuthorization = ({ login, locale }: AccountLoginPaneProps) => (
  <ExternalLoginPage
    state={useStore(login.view).external}
    api={login.commands}
    locale={locale}
    onBack={login.showCode}
  />
)

/** The ways to another account, as the window shows them while nobody is signed in. */
export const AccountLoginPane = (props: AccountLoginPaneProps) =>
  useStore(props.login.view).channel ? (
    <AccountAuthorization {...props} />
  ) : (
    <AccountLoginEntry {...props} />
  )
