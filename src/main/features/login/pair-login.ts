import { randomUUID } from 'node:crypto'
import type { PairChannelMessage } from '@quorl/app-core/domains/identity/pair'
import { createListeners, createSerialQueue, hasCode } from '@quorl/app-core/lib'
import { SECURE_STORAGE_UNAVAILABLE } from '@quorl/app-core/storage'
import type { FlowSnapshot, SnapshotChange } from '../../../bridge/index.ts'
import type { PairLoginState } from '../../../bridge/login/index.ts'
import type { PairLoginDeps, PairOfferSecrets } from '../../account/devices/index.ts'
import { tellCause } from '../../desktop/log/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'

interface Attempt extends PairOfferSecrets {
  readonly id: string
  readonly controller: AbortController
  expiry?: NodeJS.Timeout
  /** Ends its listening, once that has begun. */
  stop?: () => Promise<void>
  isHandled: boolean
  isActivating: boolean
  /** What became of the phone's answer; it never fails. */
  work: Promise<void>
}

const EXPIRY_CHECK_MS = 1_000

const warn = (event: string, code: string) => console.warn(`[desktop-pair] ${event}`, { code })

export type PairLogin = ReturnType<typeof createPairLogin>

/**
 * Signs in by a code that the account's phone scans. There is one attempt at a time. An attempt that
 * has begun to change the account is never cut off: whoever wants something else waits for its end.
 */
export function createPairLogin(deps: PairLoginDeps) {
  const commandInTurn = createSerialQueue()
  const workInTurn = createSerialQueue()
  const listeners = createListeners<[SnapshotChange<PairLoginState>]>(() =>
    warn('listener_failed', 'ERR_LISTENER'),
  )
  let state: PairLoginState = { phase: 'idle' }
  let revision = 0
  let active: Attempt | undefined
  let isDisposed = false
  /** How often the user has left for another way to sign in. */
  let departures = 0

  const snapshot = (): FlowSnapshot<PairLoginState> => ({
    session: deps.session(),
    revision,
    data: state,
  })

  function publish(next: PairLoginState): void {
    state = next
    revision++
    listeners.emit({ kind: 'snapshot', snapshot: snapshot() })
  }

  const isCurrent = (attempt: Attempt): boolean =>
    !isDisposed && attempt === active && !attempt.controller.signal.aborted

  const isCommitting = ({ isActivating, controller }: Attempt): boolean =>
    isActivating || deps.isCommitting?.(controller.signal) === true

  async function settleCommit(): Promise<void> {
    if (active && isCommitting(active)) await active.work
  }

  async function stopListening(attempt: Attempt): Promise<void> {
    const { stop } = attempt
    attempt.stop = undefined
    await stop?.().catch(() => warn('cleanup_failed', 'ERR_PAIR_CLEANUP'))
  }

  function abandon(attempt: Attempt): Promise<void> {
    attempt.controller.abort()
    clearTimeout(attempt.expiry)
    return stopListening(attempt)
  }

  /** Its keys go last: work under way must not meet zeros. */
  async function retire(attempt: Attempt): Promise<void> {
    await abandon(attempt)
    await attempt.work
    deps.release(attempt.secret)
  }

  function expire(attempt: Attempt): void {
    if (!isCurrent(attempt) || isCommitting(attempt)) return
    attempt.controller.abort()
    publish({ phase: 'expired', attemptId: attempt.id })
    void retire(attempt)
  }

  /**
   * Looks at the clock again and again: it may be corrected meanwhile, and no timer runs while the
   * computer sleeps. A phone would refuse the code.
   */
  function watchExpiry(attempt: Attempt, leftMs: number): void {
    const left = Math.min(leftMs, attempt.offer.expiry - deps.now())
    const pause = Math.min(left, EXPIRY_CHECK_MS)
    if (left <= 0) expire(attempt)
    else attempt.expiry = setTimeout(watchExpiry, pause, attempt, left - pause)
  }

  async function listen(attempt: Attempt): Promise<void> {
    try {
      attempt.stop = await deps.listen(attempt.offer, (message) => receive(attempt, message))
    } catch (error) {
      if (!isCurrent(attempt)) return
      tellCause(error)
      warn('listener_unavailable', 'ERR_PAIR_CONNECTION')
    }
    if (!isCurrent(attempt)) await stopListening(attempt)
  }

  function receive(attempt: Attempt, message: PairChannelMessage): void {
    if (!isCurrent(attempt) || attempt.isHandled || deps.now() >= attempt.offer.expiry) return
    attempt.isHandled = true
    attempt.work = workInTurn(() => handle(attempt, message))
  }

  async function handle(attempt: Attempt, message: PairChannelMessage): Promise<void> {
    const { id, offer, secret, controller } = attempt
    const { signal } = controller
    try {
      if (!isCurrent(attempt)) return
      const verified = await deps.accept(offer, message, secret, signal)
      if (!isCurrent(attempt)) return
      if (!isCommitting(attempt) && deps.now() >= offer.expiry) return
      attempt.isActivating = true
      clearTimeout(attempt.expiry)
      await deps.activate(verified, signal)
      if (!isCurrent(attempt)) return
      await stopListening(attempt)
      deps.release(secret)
      publish({ phase: 'authenticated', attemptId: id })
    } catch (error) {
      if (isCurrent(attempt)) await fail(attempt, error)
    } finally {
      attempt.isActivating = false
      deps.finishEnrollment?.(signal)
    }
  }

  async function fail(attempt: Attempt, error: unknown): Promise<void> {
    if (!hasCode(error, 'ERR_LOGIN_SWITCH_CANCELLED')) {
      const code = 'ERR_PAIR_AUTHORIZATION'
      tellCause(error)
      warn('authorization_failed', code)
      return publish({ phase: 'failed', attemptId: attempt.id, error: { code } })
    }
    active = undefined
    await abandon(attempt)
    deps.release(attempt.secret)
    if (!active && !isDisposed) publish({ phase: 'idle' })
  }

  /** In its turn, and unless the user has left meanwhile. */
  function begin(attemptId?: string): Promise<{ attemptId: string }> {
    const before = departures
    function assertWanted(): void {
      if (isDisposed) throw new DesktopSessionError('ERR_DESKTOP_STOPPED')
      if (before !== departures) throw new DesktopSessionError('ERR_PAIR_ATTEMPT')
    }
    return commandInTurn(async () => {
      assertWanted()
      await settleCommit()
      deps.assertStart()
      if (attemptId !== undefined && attemptId !== active?.id) {
        throw new DesktopSessionError('ERR_PAIR_ATTEMPT')
      }
      const replaced = active
      active = undefined
      if (replaced) {
        await abandon(replaced)
        void retire(replaced)
      }
      const canKeepSecrets = await deps.canKeepSecrets()
      assertWanted()
      return open(randomUUID(), canKeepSecrets)
    })
  }

  /** Without a place for its keys, a code would be scanned in vain. */
  function open(id: string, canKeepSecrets: boolean): { attemptId: string } {
    publish({ phase: 'creating', attemptId: id })
    let secrets: PairOfferSecrets
    try {
      if (!canKeepSecrets) throw new DesktopSessionError(SECURE_STORAGE_UNAVAILABLE)
      secrets = deps.create()
    } catch (error) {
      tellCause(error)
      const isKeyring = hasCode(error, SECURE_STORAGE_UNAVAILABLE)
      const code = isKeyring ? SECURE_STORAGE_UNAVAILABLE : 'ERR_PAIR_CREATE'
      publish({ phase: 'failed', attemptId: id, error: { code } })
      throw new DesktopSessionError(code)
    }
    const attempt: Attempt = {
      ...secrets,
      id,
      controller: new AbortController(),
      isHandled: false,
      isActivating: false,
      work: Promise.resolve(),
    }
    active = attempt
    const { qr, offer } = secrets
    publish({ phase: 'waiting-scan', attemptId: id, qr, expiresAt: offer.expiry })
    watchExpiry(attempt, offer.expiry - deps.now())
    void listen(attempt)
    return { attemptId: id }
  }

  /** Ends the active attempt, whichever it is. */
  async function leave(): Promise<void> {
    const attempt = active
    active = undefined
    if (attempt) await retire(attempt)
    if (!active && state.phase !== 'idle' && !isDisposed) publish({ phase: 'idle' })
  }

  return {
    getSnapshot: snapshot,

    /** Whether the account is being changed right now. */
    isActivating: (): boolean => active !== undefined && isCommitting(active),

    subscribe(listener: (change: SnapshotChange<PairLoginState>) => void): () => void {
      listener({ kind: 'snapshot', snapshot: snapshot() })
      return listeners.add(listener)
    },

    start: () => begin(),
    /** Only for whoever knows the attempt that it replaces, such as one that has expired. */
    refresh: (attemptId: string) => begin(attemptId),

    cancel: (attemptId: string): Promise<void> =>
      commandInTurn(async () => {
        const attempt = active
        const assertActive = () => {
          if (attempt?.id === attemptId && attempt === active) return
          throw new DesktopSessionError('ERR_PAIR_ATTEMPT')
        }
        assertActive()
        await settleCommit()
        // The page lets go of the attempt as soon as the account is there.
        if (state.phase === 'authenticated') {
          throw new DesktopSessionError('ERR_PAIR_ALREADY_AUTHENTICATED')
        }
        assertActive()
        await leave()
      }),

    /** Overtakes what is waiting for its turn. Fails where no way to sign in would lead anywhere. */
    async leaveForExternal(): Promise<void> {
      departures++
      await settleCommit()
      deps.assertStart()
      if (!(await deps.canKeepSecrets())) throw new DesktopSessionError(SECURE_STORAGE_UNAVAILABLE)
      await leave()
    },

    /** Settles when nothing of earlier answers is at work any more. */
    drain: (): Promise<void> => workInTurn(() => {}),

    /** Does not wait for a relay that is slow to connect: a listener that opens late closes itself. */
    async dispose(): Promise<void> {
      isDisposed = true
      active?.controller.abort()
      await commandInTurn(() => {})
      if (active) await retire(active)
      await workInTurn(() => {})
      active = undefined
      listeners.clear()
    },
  }
}
