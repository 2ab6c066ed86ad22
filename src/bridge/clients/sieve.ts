import { type DesktopSession, type SnapshotChange, sameSession } from '../records.ts'

/**
 * Events and answers may overtake each other: lets each snapshot pass once, none after a newer one,
 * and nothing after the end of the session.
 */
export function createSieve<T>(session?: DesktopSession) {
  let revision = -1
  let isOver = false

  return {
    get isOver() {
      return isOver
    },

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
