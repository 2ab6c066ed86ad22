/*
 * Draws the page for a sign-in that goes on in the browser, either waiting or failed, and the
 * failure alone decides which. It keeps no state: the buttons call back, and the page changes when
 * its props do. Going back and cancelling are the same call, onBack.
 */
import { loginAsset } from '@quorl/ui-shared/assets'
import { fill, loginText } from '@quorl/ui-shared/i18n'
import type { LoginFailure } from '../../../bridge/login/index.ts'
import { Picture } from '../../product-ui/index.ts'
import { AuthorizationLayout, type LoginPageProps } from './authorization-layout.tsx'
import { LoginAction } from './login-action.tsx'

interface BrowserLoginPageProps extends LoginPageProps {
  channel: 'google' | 'apple'
  /** Why it has ended. Until then the provider's page waits for the person. */
  failure?: LoginFailure
  onReopen: () => void
  onRetry: () => void
}

/**
 * Looked up by channel, so a channel added to the props needs an entry here to compile. The
 * provider's name is put into the heading, the logo names the picture.
 */
const PROVIDERS = {
  google: { provider: 'Google', logo: 'browserLoginGoogle' },
  apple: { provider: 'Apple', logo: 'browserLoginApple' },
} as const

/** While the person signs in to Google or Apple in the browser. */
export function BrowserLoginPage({
  channel,
  failure,
  onReopen,
  onRetry,
  ...page
}: BrowserLoginPageProps) {
  const { browser: labels } = loginText(page.locale)
  const { provider, logo } = PROVIDERS[channel]
  const visual = <Picture {...loginAsset(logo)} />

  if (failure) {
    // Only 'authorization-timeout' has words of its own. Every other reason reads as the general
    // failure.
    const isLate = failure === 'authorization-timeout'
    return (
      <AuthorizationLayout
        {...page}
        phase="failed"
        visual={visual}
        title={isLate ? labels.timedOut : labels.failed}
        description={isLate ? labels.timeoutHint : labels.failedHint}
      >
        <LoginAction look="link" label={labels.back} onClick={page.onBack} />
        <LoginAction label={labels.retry} onClick={onRetry} />
      </AuthorizationLayout>
    )
  }
  // A title bar tells the window from the settings. In the window, reopening is a link and comes
  // first; in the settings it comes last and, with no look given, is the primary button.
  return (
    <AuthorizationLayout
      {...page}
      phase="waiting"
      visual={visual}
      title={fill(labels.heading, { provider })}
      description={labels.returnHint}
    >
      {page.titleBar ? (
        <>
          <LoginAction look="link" label={labels.reopen} onClick={onReopen} />
          <LoginAction look="secondary" label={labels.cancel} onClick={page.onBack} />
        </>
      ) : (
        <>
          <LoginAction look="secondary" label={labels.cancel} onClick={page.onBack} />
          <LoginAction label={labels.settingsReopen} onClick={onReopen} />
        </>
      )}
    </AuthorizationLayout>
  )
}
