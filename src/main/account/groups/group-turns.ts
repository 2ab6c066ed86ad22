import { orAborted } from '@quorl/app-core/lib'
import { DesktopSessionError } from '../../desktop/session-error.ts'

/** A group is refreshed by one at a time, whose outcome others share, and never during an edit. */
export function createGroupTurns() {
  const edits = new Map<string, Promise<unknown>>()
  const refreshes: Map<string, Promise<unknown>>[] = []

  return {
    /** `now` is for what belongs to a refresh that runs: an edit already waits for that. */
    refreshing<Rest extends unknown[], T>(work: (groupId: string, ...rest: Rest) => Promise<T>) {
      const running = new Map<string, Promise<T>>()
      refreshes.push(running)

      function now(groupId: string, ...rest: Rest): Promise<T> {
        const flight =
          running.get(groupId) ?? work(groupId, ...rest).finally(() => running.delete(groupId))
        running.set(groupId, flight)
        return flight
      }

      return {
        now,
        async refresh(groupId: string, ...rest: Rest): Promise<T> {
          while (!running.has(groupId) && edits.has(groupId)) {
            await Promise.allSettled([edits.get(groupId)])
          }
          return now(groupId, ...rest)
        },
      }
    },

    /** The signal ends it at once, whatever it waits for. */
    async edit<T>(groupId: string, run: () => Promise<T>, signal: AbortSignal): Promise<T> {
      if (edits.has(groupId)) throw new DesktopSessionError('ERR_BUSY')
      const before = refreshes.map((running) => running.get(groupId))
      async function runAlone(): Promise<T> {
        await Promise.allSettled(before)
        signal.throwIfAborted()
        return run()
      }
      const work = orAborted(signal, runAlone()).finally(() => edits.delete(groupId))
      edits.set(groupId, work)
      return work
    },

    /** When no edit is under way any more. Whoever leaves does not wait for a store that is read. */
    async edited(): Promise<void> {
      while (edits.size > 0) await Promise.allSettled(edits.values())
    },
  }
}
