/*
 * Holds one snapshot and passes it to its listeners. publish stores new data under the next
 * revision and then emits it, while emit sends any change without storing it.
 */
import type { DesktopSession, SnapshotChange } from '../../bridge/index.ts'

/** A flow whose states a test decides. */
export function fakeQuery<T>(session: DesktopSession, first: T) {
  const listeners = new Set<(change: SnapshotChange<T>) => void>()
  let snapshot = { session, revision: 1, data: first }

  return {
    get: () => snapshot.data,
    emit(change: SnapshotChange<T>): void {
      // Loops over a copy, so listeners may come or go meanwhile.
      for (const listener of [...listeners]) listener(change)
    },
    publish(data: T): void {
      snapshot = { ...snapshot, revision: snapshot.revision + 1, data }
      // Relies on this, so publish must be called on an object that has emit.
      this.emit({ kind: 'snapshot', snapshot })
    },
    getSnapshot: async () => ({ ok: true, value: snapshot }) as const,
    async subscribe(listener: (change: SnapshotChange<T>) => void) {
      listeners.add(listener)
      // The current state arrives before the caller can unsubscribe.
      listener({ kind: 'snapshot', snapshot })
      return () => void listeners.delete(listener)
    },
  }
}
