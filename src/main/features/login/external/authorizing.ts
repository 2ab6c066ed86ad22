/*
 * Takes one login attempt from its start to a credential, through the browser or through a wallet,
 * and then hands it to `restore`. What is obtained on the way is stored on the attempt, so that
 * whoever ends the attempt can let go of it. After each wait the code asks whether the attempt
 * still counts, since it may have timed out or been replaced meanwhile; a late result is dropped
 * or released on the spot.
 */
import { hasCode } from '@quorl/app-core/lib'
import type { LoginFailure } from '../../../../bridge/login/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'
import { disconnect, type ExternalLoginAttempt } from './attempt.ts'
import type { DesktopExternalAuth } from './external-auth.ts'
import type { DesktopLoginRecovery } from './login-recovery.ts'
import type { createLoginState } from './login-state.ts'

const BROWSER_AUTH_TIMEOUT_MS = 120_000
const WALLET_CONNECT_TIMEOUT_MS = 60_000

export const isSignatureRejected = (error: unknown): boolean =>
  hasCode(error, 'ERR_SIGNATURE_REJECTED')

export interface AuthorizingPorts extends Pick<ReturnType<typeof createLoginState>, 'publish'> {
  readonly auth: Pick<DesktopExternalAuth, 'browser' | 'wallet'>
  readonly recovery: DesktopLoginRecovery
  isCurrent(attempt: ExternalLoginAttempt): boolean
  /** Fails the attempt where its time is up. */
  isInTime(attempt: ExternalLoginAttempt): boolean
  /** Answers when the time is up. */
  setDeadline(attempt: ExternalLoginAttempt, ms: number, reason: LoginFailure): number
  followSignature(attempt: ExternalLoginAttempt, isSigning: boolean): void
  fail(attempt: ExternalLoginAttempt, reason: LoginFailure): void
  /** Goes on with the credential. */
  restore(attempt: ExternalLoginAttempt): void
}

/** Brings the user to a provider or a wallet, and the attempt a credential from there. */
export function createAuthorizing(ports: AuthorizingPorts) {
  const { auth, recovery, publish, fail, restore } = ports
  const { isCurrent, isInTime, setDeadline, followSignature } = ports

  async function askBrowser(
    attempt: ExternalLoginAttempt,
    channel: 'google' | 'apple',
  ): Promise<void> {
    const { id } = attempt
    desktopTrace('login.browser.started', { attempt: id, channel })
    // Tells the trace in the catch block which step threw.
    let stage = 'prepare'
    try {
      attempt.prepared = recovery.prepareBrowser(channel)
      stage = 'browser'
      const { result, cancel } = auth.browser.begin(channel, attempt.prepared)
      attempt.cancelWait = cancel
      const expiresAt = setDeadline(attempt, BROWSER_AUTH_TIMEOUT_MS, 'authorization-timeout')
      publish({ phase: 'awaiting-browser', attemptId: id, channel, expiresAt })
      const answer = await result
      if (!isInTime(attempt)) return
      attempt.cancelWait = undefined
      if (!answer.ok) {
        const { reason, code, status } = answer
        desktopTrace('login.browser.failed', { attempt: id, channel, stage: reason, code, status })
        return fail(attempt, 'authorization-failed')
      }
      desktopTrace('login.browser.authorized', { attempt: id, channel })
      stage = 'credential'
      attempt.credential = attempt.prepared.credential(answer.idToken)
    } catch {
      // An attempt that was ended meanwhile must not be failed a second time by the rejection that
      // follows.
      if (!isCurrent(attempt)) return
      desktopTrace('login.browser.failed', { attempt: id, channel, stage })
      return fail(attempt, 'authorization-failed')
    }
    restore(attempt)
  }

  async function askWallet(attempt: ExternalLoginAttempt): Promise<void> {
    const { id: attemptId, controller } = attempt
    const { signal } = controller
    const login = { attemptId, channel: 'wallet' } as const
    // One deadline covers both waits, for the connection and for the approval: if the code takes
    // 20 seconds to come, 40 remain to scan it.
    const expiresAt = setDeadline(attempt, WALLET_CONNECT_TIMEOUT_MS, 'connect-timeout')
    desktopTrace('login.wallet.connecting', { attempt: attemptId })
    publish({ ...login, phase: 'wallet-connecting', expiresAt })
    try {
      const { uri, approval, cancel } = await auth.wallet.begin(signal)
      // While `begin` was running, the attempt had no `cancelWait`, so ending it could not cancel
      // this pairing. It has to be done here.
      if (!isInTime(attempt)) return void cancel()
      attempt.cancelWait = cancel
      desktopTrace('login.wallet.qr', { attempt: attemptId })
      publish({ ...login, phase: 'wallet-qr', uri, expiresAt })
      const approved = await approval
      // The late session was never put on the attempt, so nobody else would disconnect it.
      if (!isInTime(attempt)) return disconnect(approved.ok ? approved.session : undefined)
      if (!approved.ok) return fail(attempt, 'connect-timeout')
      // The pairing is over. From here on, letting go of the attempt means disconnecting the
      // wallet, no longer cancelling the wait.
      attempt.cancelWait = undefined
      attempt.wallet = approved.session
      followSignature(attempt, true)
      const credential = await recovery.authorizeWallet(approved.session, signal)
      // A signature that comes too late leaves a credential that the attempt doesn't own, so it is
      // disposed of here.
      if (!isInTime(attempt)) return credential.dispose()
      attempt.credential = credential
    } catch (error) {
      if (!isInTime(attempt)) return
      // Without a wallet on the attempt, the error came from connecting. With one, it came from
      // the signature or from what is made of it.
      if (!attempt.wallet) return fail(attempt, 'connect-timeout')
      return fail(attempt, isSignatureRejected(error) ? 'signature-rejected' : 'restore-failed')
    }
    restore(attempt)
  }

  return { askBrowser, askWallet }
}
