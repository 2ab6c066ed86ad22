import { DesktopBridgeError } from '../contract/errors.ts'
import {
  type BridgeResult,
  type DesktopSession,
  type FlowSnapshot,
  type Query,
  type SnapshotChange,
  sameSession,
} from '../contract/records.ts'
import { createHearing } from './hearing.ts'

export interface QuerySource<T> {
  /** Whose snapshots count. Another's means that this session is over. */
  readonly session?: DesktopSession
  getSnapshot(): Promise<BridgeResult<FlowSnapshot<T>>>
  listen(deliver: (change: SnapshotChange<T>) => void): () => void
}

/**
 * Events and answers may overtake each other: lets each snapshot pass once, none after a newer one,
 * and nothing after the end of the session.
 */
function createSieve<T>(session?: DesktopSession) {
  let revision = -1
  let isOver = false

  return {
    isOver: () => isOver,

    pass(change: SnapshotChange<T>): SnapshotChange<T> | undefined {
      if (isOver) return undefined
      if (change.kind === 'snapshot') {
        const { snapshot } = change
        if (session && !sameSession(snapshot.session, session)) {
          isOver = true
          return { kind: 'invalidated' }
        }
        if (snapshot.revision <= revision) return undefined
        revision = snapshot.revision
      }
      isOver = change.kind === 'invalidated'
      return change
    },
  }
}

/** Follows one flow. Its first snapshot is fetched, because earlier events may have been missed. */
export function handleQuery<T>(source: QuerySource<T>): Query<T> & { close(): void } {
  const { session, getSnapshot, listen } = source
  const releases = new Set<() => void>()
  let isClosed = false

  async function subscribe(listener: (change: SnapshotChange<T>) => void): Promise<() => void> {
    if (isClosed) throw new DesktopBridgeError('ERR_STALE_SESSION')
    const sieve = createSieve<T>(session)
    const hearing = createHearing(listener)
    const deliver = (change: SnapshotChange<T>) => {
      const passed = isClosed ? undefined : sieve.pass(change)
      if (passed) hearing.hear(passed)
    }
    const stop = listen(deliver)
    const release = () => {
      hearing.end()
      releases.delete(release)
      stop()
    }
    releases.add(release)
    try {
      const answer = await getSnapshot()
      if (answer.ok) deliver({ kind: 'snapshot', snapshot: answer.value })
      else if (!isClosed && !sieve.isOver()) throw new DesktopBridgeError(answer.error.code)
    } catch (error) {
      release()
      throw error
    }
    return release
  }

  return {
    getSnapshot,
    subscribe,
    close(): void {
      isClosed = true
      for (const release of [...releases]) release()
    },
  }
}
