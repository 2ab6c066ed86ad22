import { createKeyedQueue, orAborted, without } from '@quorl/app-core/lib'
import type { DesktopSession } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopOwner, OwnedCore } from './owner.ts'

/** What a save asks on its way to the store. */
export interface SaveTurn {
  /** Fires when the user cancels the save, or the account is left. */
  readonly signal: AbortSignal
  /** Right before the store is asked to write: it fails if the save has ended, which it can't do later. */
  commit(): void
}

/** For a change that nobody can cancel. */
export const UNCANCELLED: SaveTurn = { signal: new AbortController().signal, commit() {} }

export interface SaveSteps<Change, Ready, Outcome> {
  /** Holds up no other save. */
  prepare(signal: AbortSignal): Promise<Ready>
  /** `change` is without what has been saved later, and is written already. */
  write(ready: Ready, turn: SaveTurn, change: Partial<Change>): Promise<Outcome>
}

export interface Save<Outcome> {
  /** Fails with "ERR_CANCELLED" also as soon as all of it has been saved anew. */
  readonly outcome: Promise<Outcome>
  /** Does nothing once the store has been asked. */
  cancel(): void
}

/** What is saved of one thing. */
export interface Saves<Change> {
  begin<Ready, Outcome>(
    change: Partial<Change>,
    steps: SaveSteps<Change, Ready, Outcome>,
  ): Save<Outcome>
  /** All that is still on its way. */
  coming(): Partial<Change>
}

export interface SavesScope {
  readonly session: DesktopSession
  /** Names what changes. */
  readonly what: string
  /** Whoever wants to leave the account is asked first. */
  readonly work: {
    track<T>(operation: () => Promise<T>): Promise<T>
    signal(): AbortSignal
  }
}

interface UnderWay<Change> {
  change: Partial<Change>
  cancel(): void
}

const cancelled = () => new DesktopSessionError('ERR_CANCELLED')

/**
 * What forms save goes on without them, until the session is over. Nothing replaces what was saved
 * later, however long it takes.
 */
export function createSaves<Change extends object>(
  owner: Pick<DesktopOwner<OwnedCore>, 'assertSession' | 'onChange'>,
) {
  const inTurn = createKeyedQueue()
  /** In the order in which they were made. */
  const underWay = new Map<string, readonly UnderWay<Change>[]>()

  return ({ session, what, work }: SavesScope): Saves<Change> => {
    const key = `${session.generation} ${what}`
    const all = () => underWay.get(key) ?? []

    function forget(own: UnderWay<Change>): void {
      const others = all().filter((other) => other !== own)
      if (others.length > 0) underWay.set(key, others)
      else underWay.delete(key)
    }

    async function run<Ready, Outcome>(
      own: UnderWay<Change>,
      { prepare, write }: SaveSteps<Change, Ready, Outcome>,
      turn: SaveTurn,
    ): Promise<Outcome> {
      const { signal } = turn
      const ready = await prepare(signal)
      return inTurn(key, async () => {
        signal.throwIfAborted()
        const { change } = own
        const outcome = await orAborted(signal, write(ready, turn, change))
        const fields = Object.keys(change) as (keyof Change)[]
        for (const earlier of all().slice(0, all().indexOf(own))) {
          earlier.change = without(earlier.change, ...fields) as Partial<Change>
          if (Object.keys(earlier.change).length === 0) earlier.cancel()
        }
        return outcome
      })
    }

    return {
      coming: () => Object.assign({}, ...all().map(({ change }) => change)),

      begin<Ready, Outcome>(change: Partial<Change>, steps: SaveSteps<Change, Ready, Outcome>) {
        const own = { change, cancel }
        const end = new AbortController()
        const { signal } = end
        let isCommitted = false

        function cancel(): void {
          if (isCommitted) return
          end.abort(cancelled())
          forget(own)
        }
        function endWithSession(): void {
          try {
            owner.assertSession(session)
          } catch {
            cancel()
          }
        }
        function commit(): void {
          signal.throwIfAborted()
          isCommitted = true
        }

        underWay.set(key, [...all(), own])
        const stopListening = owner.onChange(endWithSession)
        let running: Promise<Outcome> | undefined
        const outcome = work
          .track(() => {
            const interruption = work.signal()
            interruption.addEventListener('abort', cancel, { once: true, signal })
            running = orAborted(signal, run(own, steps, { signal, commit }))
            // Whoever leaves the account does not wait for the store's answer.
            return orAborted(interruption, running)
          })
          .catch((error) => running ?? Promise.reject(error))
          .finally(() => {
            stopListening()
            forget(own)
          })
        return { outcome, cancel }
      },
    }
  }
}
