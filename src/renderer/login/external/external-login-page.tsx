import type { ExternalLoginClient, ExternalLoginState } from '../../../bridge/login/index.ts'
import type { LoginPageProps } from './authorization-layout.tsx'
import { BrowserLoginPage } from './browser-login-page.tsx'
import { IdentityResultPage } from './identity-result-page.tsx'
import { TwoFactorLoginPage } from './two-factor-login-page.tsx'
import { WalletLoginPage } from './wallet-login-page.tsx'

/** What the pages ask for, always of the attempt that they show. */
export type ExternalLoginCommands = Pick<
  ExternalLoginClient,
  'retry' | 'reauthorize' | 'reopenBrowser' | 'submitPassword'
>

interface ExternalLoginPageProps extends LoginPageProps {
  state: ExternalLoginState
  api: ExternalLoginCommands
}

/** Nobody waits for an answer: what has come of a call is in the next state. */
function send(call: Promise<unknown>): void {
  call.catch((error) => console.warn('[desktop-login] command_failed', { message: String(error) }))
}

/** Where signing in with Google, Apple or a wallet stands, in the window or in the settings. */
export function ExternalLoginPage({ state, api, ...page }: ExternalLoginPageProps) {
  if (state.phase === 'idle' || state.phase === 'completed') return null
  const { attemptId, channel } = state
  const onRetry = () => send(api.retry(attemptId))
  const browser = { ...page, onRetry, onReopen: () => send(api.reopenBrowser(attemptId)) }

  switch (state.phase) {
    case 'awaiting-browser':
      return <BrowserLoginPage {...browser} channel={state.channel} />
    case 'wallet-connecting':
    case 'wallet-qr':
    case 'wallet-signing':
      return <WalletLoginPage {...page} state={state} onRetry={onRetry} />
    case 'restoring':
    case 'no-identity':
      return (
        <IdentityResultPage {...page} phase={state.phase} channel={channel} onRetry={onRetry} />
      )
    case 'password':
      return (
        <TwoFactorLoginPage
          {...page}
          // Another attempt, or a new authorisation, starts with an empty field.
          key={`${attemptId} ${state.prompt.status === 'authorization-expired'}`}
          prompt={state.prompt}
          onSubmit={(password) => send(api.submitPassword({ attemptId, password }))}
          onReauthorize={() => send(api.reauthorize(attemptId))}
        />
      )
    case 'failed': {
      const { reason } = state
      if (reason === 'restore-failed') {
        return <IdentityResultPage {...page} phase={reason} channel={channel} onRetry={onRetry} />
      }
      if (channel === 'wallet') return <WalletLoginPage {...page} state={state} onRetry={onRetry} />
      return <BrowserLoginPage {...browser} channel={channel} failure={reason} />
    }
  }
}
