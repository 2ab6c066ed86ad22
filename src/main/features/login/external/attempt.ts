import { randomUUID } from 'node:crypto'
import type { WalletSession } from '@quorl/platform-desktop/login'
import type { LoginChannel, LoginFailure } from '../../../../bridge/login/index.ts'
import type { BrowserPreparation, RecoveryCredential } from './login-recovery.ts'

/** One go at signing in, and everything that it holds on to. */
export interface ExternalLoginAttempt {
  readonly id: string
  readonly channel: LoginChannel
  /** Of the session that it belongs to. */
  generation: number
  readonly controller: AbortController
  timer?: NodeJS.Timeout
  /**
   * When the step under way has failed, and what the reason is then. By the computer's own clock: the
   * services' time may turn out to be another one meanwhile.
   */
  deadline?: { readonly endsAt: number; readonly reason: LoginFailure }
  prepared?: BrowserPreparation
  credential?: RecoveryCredential
  wallet?: WalletSession
  /** Ends the wait for the browser or for a wallet to come. */
  cancelWait?(): unknown
  /** The restore that is running. */
  recovering?: Promise<unknown>
  /** Gives up the signature that goes with a password, and not the attempt. */
  passwordSignature?: AbortController
}

export const createAttempt = (channel: LoginChannel, generation: number): ExternalLoginAttempt => ({
  id: randomUUID(),
  channel,
  generation,
  controller: new AbortController(),
})

export function stopDeadline(attempt: ExternalLoginAttempt): void {
  clearTimeout(attempt.timer)
  attempt.deadline = undefined
}

export function disconnect(wallet: WalletSession | undefined): void {
  wallet?.disconnect().catch(() => {
    console.warn('[desktop-external-login] wallet_disconnect_failed')
  })
}

/** What the user has brought back, for the attempt that comes next. */
export function handOver(attempt: ExternalLoginAttempt): Partial<ExternalLoginAttempt> {
  const { prepared, credential, wallet } = attempt
  attempt.prepared = attempt.credential = attempt.wallet = undefined
  return { prepared, credential, wallet }
}

/** Nobody waits for what it had begun. Its keys go last: a restore under way must not meet zeros. */
export function release(attempt: ExternalLoginAttempt): void {
  const { prepared, credential, wallet } = handOver(attempt)
  const { cancelWait, recovering } = attempt
  attempt.cancelWait = undefined
  attempt.controller.abort()
  stopDeadline(attempt)
  cancelWait?.()
  disconnect(wallet)
  void Promise.allSettled([recovering]).then(() => {
    credential?.dispose()
    prepared?.dispose()
  })
}
