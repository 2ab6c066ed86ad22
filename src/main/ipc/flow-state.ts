import { isDeepStrictEqual } from 'node:util'
import type { DesktopSession, FlowSnapshot, SnapshotChange } from '../../bridge/index.ts'

export type FlowState<T> = ReturnType<typeof createFlowState<T>>

/**
 * What a flow shows the page. Each change raises the revision and is told at once, because the page
 * reacts to the steps between two states as well. After the end nothing is told any more.
 */
export function createFlowState<T>(
  session: DesktopSession,
  first: T,
  emit: (change: SnapshotChange<T>) => void,
) {
  const releases = new Set<() => void>()
  let data = first
  let revision = 0
  let isClosed = false

  const snapshot = (): FlowSnapshot<T> => ({ session, revision, data })

  function close(): void {
    isClosed = true
    for (const release of releases) {
      releases.delete(release)
      release()
    }
  }

  return {
    snapshot,
    close,

    get data(): T {
      return data
    },

    get isClosed(): boolean {
      return isClosed
    },

    /** What stays the same is best the same record: it is then not compared. */
    publish(next: T): void {
      if (isClosed || isDeepStrictEqual(next, data)) return
      data = next
      revision++
      emit({ kind: 'snapshot', snapshot: snapshot() })
    },

    /** Ends a subscription or a timer with the flow; at once if that is over. */
    onClose(release: () => void): void {
      if (isClosed) release()
      else releases.add(release)
    },

    /** Ends the flow, and the page's handle with it. */
    invalidate(): void {
      if (isClosed) return
      close()
      emit({ kind: 'invalidated' })
    },
  }
}
