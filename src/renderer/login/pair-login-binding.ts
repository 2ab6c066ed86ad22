import type { BridgeResult } from '../../bridge/index.ts'
import type { PairLoginClient, PairLoginState } from '../../bridge/login/index.ts'
import { observeProductQuery } from '../state/index.ts'

export interface PairLoginView {
  readonly screen: 'welcome' | 'pair'
  readonly state: PairLoginState
  /** What the code on show says. It stays drawn when its attempt has expired or failed. */
  readonly qr?: string
  readonly failureOpen: boolean
  readonly refreshPending: boolean
}

export const initialPairLoginView: PairLoginView = {
  screen: 'welcome',
  state: { phase: 'idle' },
  failureOpen: false,
  refreshPending: false,
}

type Started = BridgeResult<{ readonly attemptId: string }>

/** No longer current, or signed in already, maybe as somebody else: nothing is left to cancel. */
const SETTLED = ['ERR_PAIR_ATTEMPT', 'ERR_PAIR_ALREADY_AUTHENTICATED', 'ERR_STALE_SESSION']

type Ended = Extract<PairLoginState, { phase: 'expired' | 'failed' }>

/** Whether a phone that scans the code now does so in vain. */
export const hasEnded = (state: PairLoginState): state is Ended =>
  state.phase === 'expired' || state.phase === 'failed'

function qrAfter({ state: before, qr }: PairLoginView, state: PairLoginState): string | undefined {
  if (state.phase === 'waiting-scan') return state.qr
  const isSame = hasEnded(state) && before.phase !== 'idle' && before.attemptId === state.attemptId
  return isSame ? qr : undefined
}

/**
 * Shows signing in by phone. The attempts live in the main process; this decides which of its
 * snapshots count, and cancels what nobody waits for any more.
 */
export function bindPairLogin(api: PairLoginClient, receive: (view: PairLoginView) => void) {
  let view = initialPairLoginView
  let disposed = false
  let unavailable = !api.capability.available
  /** Whether anything has happened here; until then an attempt that runs already is taken over. */
  let visited = false
  let accepting = false
  /** Raised by whatever makes earlier requests pointless. */
  let ticket = 0
  let requests = Promise.resolve()

  function show(next: PairLoginView): void {
    view = next
    receive(view)
  }

  function follow(state: PairLoginState): void {
    const isRunning = state.phase !== 'idle' && state.phase !== 'authenticated'
    if (!visited && isRunning) {
      visited = accepting = true
      view = { ...view, screen: 'pair' }
    }
    if (!accepting) return
    if (state.phase === 'idle') {
      if (view.state.phase === 'idle') return
      // While another attempt is on its way, it was one before it that has ended.
      accepting = view.refreshPending
      show(accepting ? { ...view, state, qr: undefined } : initialPairLoginView)
      return
    }
    show({ ...view, state, qr: qrAfter(view, state), failureOpen: state.phase === 'failed' })
  }

  const observation = api.capability.available
    ? observeProductQuery(api, {
        snapshot: ({ data }) => follow(data),
        invalidated() {
          accepting = false
          unavailable = true
        },
        error() {
          unavailable = true
          if (view.screen === 'pair') show({ ...view, failureOpen: true })
        },
      })
    : undefined

  async function cancel(attemptId: string): Promise<void> {
    const result = await api.cancel(attemptId)
    if (result.ok || SETTLED.includes(result.error.code)) return
    console.warn('[desktop-login] cancel_failed', { code: result.error.code })
  }

  async function abandon(): Promise<void> {
    const { state } = view
    if (state.phase !== 'idle' && state.phase !== 'authenticated') await cancel(state.attemptId)
  }

  /** Makes everything stale that is under way. */
  function leave(): void {
    visited = true
    accepting = false
    ticket++
  }

  async function request(current: number, action: () => Promise<Started>): Promise<void> {
    await observation?.ready
    if (current !== ticket) return
    if (unavailable) {
      show({ ...view, refreshPending: false, failureOpen: true })
      return
    }
    accepting = true
    const { state: before } = view
    const result = await action()
    if (current !== ticket) {
      if (result.ok) await cancel(result.value.attemptId)
      return
    }
    // A failure that a snapshot has told already keeps the dialog that it opened, or nobody closed.
    const isTold = view.state.phase === 'failed' && view.state !== before
    const isNews = !result.ok && !isTold
    show({ ...view, refreshPending: false, failureOpen: view.failureOpen || isNews })
  }

  function run(action: () => Promise<Started>): Promise<void> {
    if (disposed || (view.screen === 'pair' && view.refreshPending)) return Promise.resolve()
    leave()
    const current = ticket
    show({ ...view, screen: 'pair', failureOpen: false, refreshPending: true })
    requests = requests.then(() => request(current, action))
    return requests
  }

  receive(view)

  return {
    start: () => run(() => api.start()),

    /** For a code that is of no more use; any other attempt stays as it is. */
    async refresh(attemptId: string): Promise<void> {
      const { state } = view
      if (!hasEnded(state) || state.attemptId !== attemptId) return
      // The program may know nothing of an attempt that has failed.
      await run(() => (state.phase === 'failed' ? api.start() : api.refresh(attemptId)))
    },

    back(): void {
      if (disposed) return
      const cancelled = abandon()
      requests = requests.then(() => cancelled)
      leave()
      show(initialPairLoginView)
    },

    /** For another way to sign in, which ends this attempt by itself. The page stays, without a code. */
    suspend(): void {
      if (disposed) return
      leave()
      show({ ...initialPairLoginView, screen: 'pair' })
    },

    dismissFailure(): void {
      if (!disposed) show({ ...view, failureOpen: false })
    },

    dispose(): void {
      if (disposed) return
      disposed = true
      leave()
      observation?.close()
      void abandon()
    },
  }
}
