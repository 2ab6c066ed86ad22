/*
 * Draws what follows once the person is known: the account being fetched, no account found, or a
 * fetch that failed. The phase picks the words, the buttons and the ways out above them. Retrying
 * is offered only after a failed fetch.
 */
import { loginAsset } from '@quorl/ui-shared/assets'
import { loginText } from '@quorl/ui-shared/i18n'
import type { LoginChannel } from '../../../bridge/login/index.ts'
import { Picture, waitingText } from '../../product-ui/index.ts'
import { AuthorizationLayout, type LoginPageProps } from './authorization-layout.tsx'
import { LoginAction } from './login-action.tsx'

interface IdentityResultPageProps extends LoginPageProps {
  phase: 'restoring' | 'no-identity' | 'restore-failed'
  channel: LoginChannel
  onRetry: () => void
}

/**
 * Needs an entry for each login channel, since the page without an account looks its picture up by
 * channel.
 */
const LOGOS = {
  google: 'browserLoginGoogle',
  apple: 'browserLoginApple',
  wallet: 'loginWalletConnect',
} as const

/** While the account is fetched, and when there is none or it did not come. */
export function IdentityResultPage({ phase, channel, onRetry, ...page }: IdentityResultPageProps) {
  const { identity: labels } = loginText(page.locale)
  switch (phase) {
    case 'restoring':
      // There is nothing to press here, neither navigation nor buttons, so only a new phase leads
      // on.
      return (
        <AuthorizationLayout
          {...page}
          phase={phase}
          navigation="none"
          visual={<Picture {...loginAsset('stateLoggingIn')} width={229} height={229} />}
          title={waitingText(`${labels.signingIn}...`)}
          description={waitingText(labels.syncing)}
        />
      )
    // The title depends on the channel. Trying again is not offered, only the way back.
    case 'no-identity':
      return (
        <AuthorizationLayout
          {...page}
          phase={phase}
          visual={<Picture {...loginAsset(LOGOS[channel])} width={48} height={48} />}
          title={labels[channel]}
          description={labels.createOnMobile}
        >
          <LoginAction look="secondary" label={labels.back} onClick={page.onBack} />
        </AuthorizationLayout>
      )
    // With 'language' the layout gives its navigation no onBack, so the button below is the way
    // back.
    case 'restore-failed':
      return (
        <AuthorizationLayout
          {...page}
          phase={phase}
          navigation="language"
          title={labels.syncFailed}
          description={labels.retryHint}
        >
          <LoginAction look="secondary" label={labels.back} onClick={page.onBack} />
          <LoginAction label={labels.retry} onClick={onRetry} />
        </AuthorizationLayout>
      )
  }
}
