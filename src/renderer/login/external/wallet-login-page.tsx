/*
 * Draws the wallet's side of signing in: connecting, the code to scan, the signature, and failure.
 * All four share one layout, and the phase of the state picks title, description, picture and
 * buttons. In a window some words and buttons differ from those in the settings.
 */
import { loginAsset } from '@quorl/ui-shared/assets'
import { type LoginText, loginText } from '@quorl/ui-shared/i18n'
import type { ExternalLoginState, LoginFailure } from '../../../bridge/login/index.ts'
import { Picture, waitingText } from '../../product-ui/index.ts'
import { LoginQrCard } from '../login-qr-card.tsx'
import { AuthorizationLayout, type LoginPageProps } from './authorization-layout.tsx'
import { LoginAction } from './login-action.tsx'

interface WalletLoginPageProps extends LoginPageProps {
  /**
   * Just the phases drawn here. Once 'failed' and 'wallet-qr' have returned, only connecting and
   * signing are left.
   */
  state: Extract<
    ExternalLoginState,
    { phase: 'wallet-connecting' | 'wallet-qr' | 'wallet-signing' | 'failed' }
  >
  onRetry: () => void
}

/**
 * Only 'connect-timeout' is worded differently for window and settings. Of the others,
 * 'signature-rejected' has its own title and the rest share one, all with the same advice to
 * reconnect.
 */
function failureText(reason: LoginFailure, isWindow: boolean, labels: LoginText['wallet']) {
  if (reason !== 'connect-timeout') {
    const title = reason === 'signature-rejected' ? labels.rejected : labels.signTimeout
    return { title, description: labels.reconnect }
  }
  return isWindow
    ? { title: labels.connectTimeout, description: labels.expired }
    : { title: labels.settingsExpired.title, description: labels.settingsExpired.hint }
}

/** While the person connects a wallet and signs with it. */
export function WalletLoginPage({ state, onRetry, ...page }: WalletLoginPageProps) {
  const { wallet: labels } = loginText(page.locale)
  const isWindow = page.titleBar !== undefined
  const logo = { ...loginAsset('loginWalletConnect'), width: 48, height: 48 }
  // Spread before the other props, so the page with the code can replace the plain logo by its own
  // visual.
  const layout = { ...page, phase: state.phase, visual: <Picture {...logo} /> }

  if (state.phase === 'failed') {
    return (
      <AuthorizationLayout {...layout} {...failureText(state.reason, isWindow, labels)}>
        <LoginAction label={labels.rescan} onClick={onRetry} />
      </AuthorizationLayout>
    )
  }
  // Only this phase is read for a uri, which becomes the code, with the wallet logo passed along.
  // Outside a window the page has no button of its own.
  if (state.phase === 'wallet-qr') {
    return (
      <AuthorizationLayout
        {...layout}
        title={labels.scan}
        description={labels.scanHint}
        visual={
          <>
            <p className="wallet-name">WalletConnect</p>
            <LoginQrCard value={state.uri} label={labels.scan} logo={logo.src} />
          </>
        }
      >
        {isWindow && <LoginAction look="link" label={labels.back} onClick={page.onBack} />}
      </AuthorizationLayout>
    )
  }
  // Tells the last two phases apart. Both offer only the cancel button, which calls onBack.
  const isSigning = state.phase === 'wallet-signing'
  return (
    <AuthorizationLayout
      {...layout}
      title={isSigning ? labels.sign : 'WalletConnect'}
      description={isSigning ? labels.signHint : waitingText(labels.connecting)}
    >
      <LoginAction look="secondary" label={labels.cancel} onClick={page.onBack} />
    </AuthorizationLayout>
  )
}
