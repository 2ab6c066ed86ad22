/*
 * Keeps the current login state and hands it to subscribers as whole snapshots. Each publish
 * replaces the state, raises the revision and then notifies; the session is read anew for each
 * snapshot. Closing tells subscribers that the flow is invalidated and lets them go.
 */
import { createListeners } from '@quorl/app-core/lib'
import type { DesktopSession, FlowSnapshot, SnapshotChange } from '../../../../bridge/index.ts'
import type { ExternalLoginState } from '../../../../bridge/login/index.ts'
import { desktopTrace } from '../../../desktop/log/index.ts'

function trace(state: ExternalLoginState): void {
  const { phase: stage } = state
  // These phases are left out of the trace, as are the browser channels below.
  if (stage === 'idle' || stage === 'wallet-connecting' || stage === 'wallet-qr') return
  if (state.channel !== 'wallet') return
  const reason = state.phase === 'failed' ? state.reason : undefined
  const prompt = state.phase === 'password' ? state.prompt.status : undefined
  desktopTrace('login.wallet.phase', { attempt: state.attemptId, stage, reason, prompt })
}

/** What windows are shown of a login, in whichever session they are by then. */
export function createLoginState(session: () => DesktopSession) {
  const listeners = createListeners<[SnapshotChange<ExternalLoginState>]>(() =>
    console.warn('[desktop-external-login] listener_failed'),
  )
  let data: ExternalLoginState = { phase: 'idle' }
  let revision = 0
  let isClosed = false

  const snapshot = (): FlowSnapshot<ExternalLoginState> => ({ session: session(), revision, data })

  return {
    snapshot,

    get isClosed(): boolean {
      return isClosed
    },

    get current(): ExternalLoginState {
      return data
    },

    publish(next: ExternalLoginState): void {
      // Set before the listeners run, so one that reads the state back finds the new one.
      data = next
      revision++
      trace(next)
      listeners.emit({ kind: 'snapshot', snapshot: snapshot() })
    },

    subscribe(listener: (change: SnapshotChange<ExternalLoginState>) => void): () => void {
      // A new listener hears the present state at once, before it is added, and so needs no
      // separate first query.
      listener(isClosed ? { kind: 'invalidated' } : { kind: 'snapshot', snapshot: snapshot() })
      return listeners.add(listener)
    },

    close(): void {
      isClosed = true
      // Must come before the clearing, or nobody would hear it.
      listeners.emit({ kind: 'invalidated' })
      listeners.clear()
    },
  }
}
