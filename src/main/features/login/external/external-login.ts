/*
 * Runs one external sign-in attempt from the first question to a signed-in account. An attempt
 * gets a credential from the browser or wallet, queues a recovery with it, and then ends in
 * activation, a password prompt, a failure or the finding that there is no account. The variable
 * active holds the attempt, and the published state holds the phase, which decides what the page
 * may ask for next. Work that comes back late must ask isCurrent or isInTime before it changes
 * either, since the attempt may have been replaced meanwhile.
 */
import { createSerialQueue, hasCode } from '@quorl/app-core/lib'
import type { WalletSession } from '@quorl/platform-desktop/login'
import type {
  BridgeResult,
  Capability,
  DesktopSession,
  FlowSnapshot,
} from '../../../../bridge/index.ts'
import type {
  ExternalLoginState,
  LoginChannel,
  LoginFailure,
  PasswordPrompt,
} from '../../../../bridge/login/index.ts'
import { desktopTrace, tellCause } from '../../../desktop/log/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { DONE, failure } from '../../../ipc/index.ts'
import {
  createAttempt,
  type ExternalLoginAttempt,
  handOver,
  release,
  stopDeadline,
} from './attempt.ts'
import { type AuthorizingPorts, createAuthorizing, isSignatureRejected } from './authorizing.ts'
import { createLoginState } from './login-state.ts'
import type { RecoveredLogin } from './restoring.ts'

export interface ExternalLoginPorts extends Pick<AuthorizingPorts, 'auth' | 'recovery'> {
  session(): DesktopSession
  /** By the clock that the providers' tokens are dated by. */
  now(): number
  canStart(): boolean
  /** Signs the account in. The text tells the page what that has changed. */
  activate(login: RecoveredLogin, signal: AbortSignal): Promise<string>
  /** True once the signed-in account's file transfers were cancelled for this attempt's sake. */
  isCommitting?(signal: AbortSignal): boolean
  /**
   * Called after each recovery that got as far as using its credential, whether it succeeded,
   * failed or was overtaken by a newer attempt.
   */
  finishEnrollment?(signal: AbortSignal): void
}

export type ExternalLoginFlow = ReturnType<typeof createExternalLoginFlow>

type Started = BridgeResult<{ readonly attemptId: string }>

const WALLET_SIGN_TIMEOUT_MS = 60_000

const capability = (available: boolean): Capability =>
  available ? { available } : { available, code: 'ERR_CAPABILITY_UNAVAILABLE' }

/**
 * Set by askPassword and required by reauthorize, so both must use the same status. It is not
 * among those that take a password.
 */
const EXPIRED = 'authorization-expired'

/** While others are shown, the user is not asked for anything. */
const takesPassword = ({ status }: PasswordPrompt): boolean =>
  status === 'input' || status === 'wrong-password' || status === 'failed'

/**
 * Signs in with Google, Apple or a wallet: one attempt at a time, and a new one takes the place of the
 * last. What an attempt waited for is of no interest any more once it has been replaced.
 */
export function createExternalLoginFlow(ports: ExternalLoginPorts) {
  const { auth, recovery, session, now } = ports
  // Recoveries go through this queue one after another, so a new attempt's recovery waits for that
  // of the attempt it replaced.
  const recoverInTurn = createSerialQueue()
  const state = createLoginState(session)
  const { publish } = state
  const channels: Readonly<Record<LoginChannel, Capability>> = {
    google: capability(auth.browser.available('google')),
    apple: capability(auth.browser.available('apple')),
    wallet: capability(true),
  }
  // Stays set after a failure so that retry can still find the attempt; completion, cancelling and
  // disposal clear it.
  let active: ExternalLoginAttempt | undefined
  // Covers the whole of ports.activate, during which start answers ERR_BUSY.
  let isActivating = false

  const isCurrent = (attempt: ExternalLoginAttempt): boolean =>
    attempt === active &&
    !attempt.controller.signal.aborted &&
    attempt.generation === session().generation

  /** A late answer comes too late, even before the timer has said so. */
  function isInTime(attempt: ExternalLoginAttempt): boolean {
    // This test has a side effect: an attempt found to be past its deadline is failed here. If the
    // deadline was at 60,000 ms and an answer is handled at 60,005, before the timer has run, the
    // answer is refused all the same.
    if (!isCurrent(attempt)) return false
    const { deadline } = attempt
    if (!deadline || Date.now() < deadline.endsAt) return true
    fail(attempt, deadline.reason)
    return false
  }

  const isCommitting = (): boolean =>
    active !== undefined && ports.isCommitting?.(active.controller.signal) === true

  /** Answers when the time is up. */
  function setDeadline(attempt: ExternalLoginAttempt, ms: number, reason: LoginFailure): number {
    // The deadline itself is kept by the local clock, while the returned time is by the services'
    // clock, for showing. With 60,000 ms, a local time of 1,000 and a service time of 5,000,
    // endsAt is 61,000 and the result 65,000.
    stopDeadline(attempt)
    attempt.deadline = { endsAt: Date.now() + ms, reason }
    attempt.timer = setTimeout(fail, ms, attempt, reason)
    return now() + ms
  }

  function fail(attempt: ExternalLoginAttempt, reason: LoginFailure): void {
    // A timer may fire for an attempt that has been replaced; it must not publish over the newer
    // one.
    if (!isCurrent(attempt)) return
    const { id, channel, passwordSignature } = attempt
    // A wallet that stays silent after a password was entered leads back to the prompt instead of
    // ending the attempt. The abort makes isWanted false in signForPassword, so its own error
    // handling stays silent and cannot replace this notice.
    if (reason === 'signature-timeout' && passwordSignature) {
      passwordSignature.abort()
      attempt.passwordSignature = undefined
      askPassword(attempt, { status: 'input', notice: reason })
      return
    }
    if (reason === 'connect-timeout') {
      desktopTrace('login.wallet.failed', { attempt: id, stage: state.current.phase, reason })
    }
    if (reason === 'authorization-timeout') {
      desktopTrace('login.browser.failed', { attempt: id, channel, stage: reason })
    }
    // What the user has brought back may do for another try.
    const isRestore = reason === 'restore-failed'
    // A failed restore keeps its credential, which repeat can pass on to the next attempt. After
    // the other reasons the attempt is released.
    if (isRestore && attempt.credential) stopDeadline(attempt)
    else release(attempt)
    const error = isRestore && { error: { code: 'ERR_LOGIN_RESTORE' } as const }
    publish({ phase: 'failed', attemptId: id, channel, reason, ...error })
  }

  function followSignature(attempt: ExternalLoginAttempt, isSigning: boolean): void {
    // Throwing here reaches the recovery through its signing callback and stops it, so that no
    // signature is asked for or used on behalf of a stale attempt.
    if (!isInTime(attempt)) throw new DesktopSessionError('ERR_STALE_ATTEMPT')
    const login = { attemptId: attempt.id, channel: 'wallet' } as const
    if (isSigning) {
      const expiresAt = setDeadline(attempt, WALLET_SIGN_TIMEOUT_MS, 'signature-timeout')
      publish({ ...login, phase: 'wallet-signing', expiresAt })
    } else {
      stopDeadline(attempt)
      publish({ ...login, phase: 'restoring' })
    }
  }

  function restore(attempt: ExternalLoginAttempt): void {
    const { id: attemptId, channel } = attempt
    // The user has done their part by now, so the time limit for that must not fail the restore.
    stopDeadline(attempt)
    publish({ phase: 'restoring', attemptId, channel })
    void recoverInTurn(() => recover(attempt))
  }

  async function recover(attempt: ExternalLoginAttempt, password?: string): Promise<void> {
    const { id: attemptId, channel, credential, controller } = attempt
    const { signal } = controller
    // The attempt may have been replaced or released while this job waited in the queue.
    if (!isCurrent(attempt) || !credential) return
    // Leaving the password phase as soon as the backup is open also tells failRestore that a later
    // error is not about checking the password.
    const verified = () => {
      if (isCurrent(attempt)) publish({ phase: 'restoring', attemptId, channel })
    }
    try {
      const recovering = credential.recover({
        signal,
        verification: password === undefined ? undefined : { password, verified },
        onWalletSigning: (isSigning) => followSignature(attempt, isSigning),
      })
      attempt.recovering = recovering
      const result = await recovering.finally(() => {
        attempt.recovering = undefined
      })
      if (!isCurrent(attempt)) return
      if (result === 'need-password') {
        // The first request for a password is a plain prompt; the same answer after one was
        // supplied means that it did not fit.
        return askPassword(attempt, { status: password === undefined ? 'input' : 'wrong-password' })
      }
      // The await keeps a rejected activation inside this try, and holds back finishEnrollment
      // until the activation has settled.
      if (result) return await activate(attempt, result)
      release(attempt)
      publish({ phase: 'no-identity', attemptId, channel })
    } catch (error) {
      failRestore(attempt, error, password !== undefined)
    } finally {
      ports.finishEnrollment?.(signal)
    }
  }

  async function activate(attempt: ExternalLoginAttempt, login: RecoveredLogin): Promise<void> {
    const { id: attemptId, channel, controller } = attempt
    isActivating = true
    try {
      const outcome = await ports.activate(login, controller.signal)
      // The generation is not compared here, unlike in isCurrent, so a session that the sign-in
      // itself has changed does not hide the completion.
      if (attempt !== active || controller.signal.aborted) return
      release(attempt)
      // Cleared before publishing, so that cancel and retry no longer find the completed attempt.
      active = undefined
      publish({ phase: 'completed', attemptId, channel, outcome })
    } catch (error) {
      // The welcome page is back, in a new session, and shows what has become of the attempt.
      const { account, generation } = session()
      // Without this, isCurrent would take the attempt for stale and failRestore would show
      // nothing. If it began in generation 4 and the signed-out session is now 5, it goes on as
      // one of 5.
      if (account === null) attempt.generation = generation
      throw error
    } finally {
      isActivating = false
    }
  }

  function failRestore(attempt: ExternalLoginAttempt, error: unknown, hasPassword: boolean): void {
    if (!isInTime(attempt)) return
    if (hasCode(error, 'ERR_LOGIN_SWITCH_CANCELLED')) reset()
    else if (hasPassword && state.current.phase === 'password') {
      askPassword(attempt, { status: 'failed', error: { code: 'ERR_LOGIN_VERIFY' } })
    } else if (isSignatureRejected(error)) fail(attempt, 'signature-rejected')
    else {
      const code = 'ERR_LOGIN_RESTORE'
      tellCause(error)
      console.warn('[desktop-external-login] restore_failed', { channel: attempt.channel, code })
      fail(attempt, 'restore-failed')
    }
  }

  /** A provider's token may run out while the user looks for the password. */
  function askPassword(attempt: ExternalLoginAttempt, prompt: PasswordPrompt): void {
    const { id: attemptId, channel, credential } = attempt
    // Prompts that take no password, such as verifying, get no expiry timer. Wallet credentials
    // carry no expiresAt, so this timer never applies to them.
    const expiresAt = takesPassword(prompt) ? credential?.expiresAt : undefined
    const isExpired = expiresAt !== undefined && !credential?.usable
    stopDeadline(attempt)
    if (expiresAt !== undefined && !isExpired) {
      // The call that shows the expiry sets no further timer, because that status takes no
      // password.
      const expire = () => isCurrent(attempt) && askPassword(attempt, { status: EXPIRED })
      // Both times are by the services' clock, so their difference is a plain delay: 1,000,000
      // less 940,000 gives 60,000 ms.
      attempt.timer = setTimeout(expire, expiresAt - now())
    }
    publish({
      phase: 'password',
      attemptId,
      channel,
      prompt: isExpired ? { status: EXPIRED } : prompt,
    })
  }

  function verify(attempt: ExternalLoginAttempt, password: string): void {
    // Publishing this status first makes submitPassword refuse a second password while the first
    // is being checked.
    askPassword(attempt, { status: 'verifying' })
    void recoverInTurn(() => recover(attempt, password))
  }

  /** The wallet's first signature has served for the question that said that there is a password. */
  async function signForPassword(
    attempt: ExternalLoginAttempt,
    wallet: WalletSession,
    password: string,
  ): Promise<void> {
    const { id: attemptId, channel, controller } = attempt
    const signature = new AbortController()
    // False once this signature was given up or the whole attempt is stale or late. Asking may
    // itself fail the attempt, through isInTime.
    const isWanted = () => !signature.signal.aborted && isInTime(attempt)
    // The old proof is spent, and its key is overwritten before a new one is asked for.
    attempt.credential?.dispose()
    attempt.credential = undefined
    attempt.passwordSignature = signature
    const expiresAt = setDeadline(attempt, WALLET_SIGN_TIMEOUT_MS, 'signature-timeout')
    const prompt = { status: 'awaiting-wallet-signature', expiresAt } as const
    publish({ phase: 'password', attemptId, channel, prompt })
    try {
      // Either giving up the attempt or timing out this one signature ends the wait for the
      // wallet.
      const signal = AbortSignal.any([controller.signal, signature.signal])
      const credential = await recovery.authorizeWallet(wallet, signal)
      // A credential that arrives too late has no owner, so its key is overwritten here.
      if (!isWanted()) return credential.dispose()
      // Cleared before the recovery starts, because that may ask for a signature of its own. If
      // that one times out, fail must end the attempt and not return to the prompt.
      attempt.passwordSignature = undefined
      attempt.credential = credential
      verify(attempt, password)
    } catch (error) {
      if (!isWanted()) return
      attempt.passwordSignature = undefined
      // The attempt stays alive in both cases, and the next password submitted asks the wallet
      // again.
      askPassword(
        attempt,
        isSignatureRejected(error)
          ? { status: 'input', notice: 'signature-rejected' }
          : { status: 'failed', error: { code: 'ERR_LOGIN_VERIFY' } },
      )
    }
  }

  const authorizing = createAuthorizing({
    auth,
    recovery,
    publish,
    isCurrent,
    isInTime,
    setDeadline,
    followSignature,
    fail,
    restore,
  })

  function begin(channel: LoginChannel, kept?: Partial<ExternalLoginAttempt>): Started {
    if (active) release(active)
    // Kept fields are spread last and so win over the fresh ones.
    const attempt = { ...createAttempt(channel, session().generation), ...kept }
    active = attempt
    // With a credential in hand, the browser or wallet step is skipped. None of these calls is
    // awaited: the caller gets the id at once and follows the rest through the published state.
    if (attempt.credential) restore(attempt)
    else if (channel === 'wallet') void authorizing.askWallet(attempt)
    else void authorizing.askBrowser(attempt, channel)
    return { ok: true, value: { attemptId: attempt.id } }
  }

  // Unlike isCurrent, this does not look at the abort signal.
  const find = (attemptId: string): ExternalLoginAttempt | undefined =>
    active?.id === attemptId && active.generation === session().generation ? active : undefined

  /** The same way once more, from where it has come to. */
  function repeat(attemptId: string, mayRepeat: (now: ExternalLoginState) => boolean): Started {
    const attempt = find(attemptId)
    if (!attempt) return failure('ERR_STALE_ATTEMPT')
    if (!mayRepeat(state.current)) return failure('ERR_INVALID_STATE')
    const { channel, credential } = attempt
    // Only a failed attempt passes its credential on; reopening the browser or authorizing anew
    // starts from nothing. As an argument, handOver runs before begin releases the old attempt.
    const isUsable = state.current.phase === 'failed' && credential?.usable
    return begin(channel, isUsable ? handOver(attempt) : undefined)
  }

  function leave(event: 'reset' | 'invalidated'): void {
    if (active?.channel === 'wallet') {
      desktopTrace(`login.wallet.${event}`, { attempt: active.id, stage: state.current.phase })
    }
    if (active) release(active)
    active = undefined
  }

  function reset(): void {
    leave('reset')
    // An idle login is not published again, so the revision does not rise for nothing.
    if (state.current.phase !== 'idle') publish({ phase: 'idle' })
  }

  /** Settles when nothing of earlier attempts is at work any more. */
  const drain = (): Promise<void> => recoverInTurn(() => {})

  return {
    channels,
    reset,
    drain,

    /** Whether the account is being changed right now. */
    isActivating: (): boolean => isActivating || isCommitting(),

    /** An account has been signed in, and nothing has begun since. */
    isCompleted: (): boolean => state.current.phase === 'completed',

    getSnapshot: (): BridgeResult<FlowSnapshot<ExternalLoginState>> =>
      state.isClosed ? failure('ERR_STALE_SESSION') : { ok: true, value: state.snapshot() },

    subscribe: state.subscribe,

    start({ channel }: { readonly channel: LoginChannel }): Started {
      // The order of these checks decides which code the page sees when several apply: a stale
      // session comes before a busy one, and that before a missing capability.
      if (state.isClosed || !ports.canStart()) return failure('ERR_STALE_SESSION')
      if (isActivating || isCommitting()) return failure('ERR_BUSY')
      if (!channels[channel].available) return failure('ERR_CAPABILITY_UNAVAILABLE')
      return begin(channel)
    },

    reopenBrowser: (attemptId: string): Started =>
      repeat(attemptId, ({ phase }) => phase === 'awaiting-browser'),

    retry: (attemptId: string): Started => repeat(attemptId, ({ phase }) => phase === 'failed'),

    /** After the provider's token has run out. */
    reauthorize: (attemptId: string): Started =>
      repeat(attemptId, (now) => now.phase === 'password' && now.prompt.status === EXPIRED),

    submitPassword(input: { readonly attemptId: string; readonly password: string }): BridgeResult {
      const { attemptId, password } = input
      const attempt = find(attemptId)
      if (!attempt) return failure('ERR_STALE_ATTEMPT')
      if (password === '') return failure('ERR_ARGUMENT')
      const { current } = state
      if (current.phase !== 'password' || !takesPassword(current.prompt)) {
        return failure('ERR_INVALID_STATE')
      }
      // A wallet proof serves one question only, so each password needs a new signature. A
      // provider's token can be used again until it runs out.
      if (attempt.wallet) void signForPassword(attempt, attempt.wallet, password)
      else if (attempt.credential?.usable) verify(attempt, password)
      else askPassword(attempt, { status: EXPIRED })
      // Says only that the password was taken; whether it is right comes through the published
      // state.
      return DONE
    },

    cancel(attemptId: string): BridgeResult {
      if (!find(attemptId)) return failure('ERR_STALE_ATTEMPT')
      // Once transfers were cancelled for this attempt, it can no longer be withdrawn.
      if (isCommitting()) return failure('ERR_BUSY')
      reset()
      return DONE
    },

    /** Waits for a restore under way, but for no wallet and no browser. */
    async dispose(): Promise<void> {
      // Dropping the attempt first makes a running recovery stale, and closing the state tells
      // subscribers before the wait begins.
      leave('invalidated')
      state.close()
      await drain()
    },
  }
}
