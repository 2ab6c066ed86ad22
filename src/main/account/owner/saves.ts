import { createKeyedQueue, orAborted } from '@quorl/app-core/lib'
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

export interface SaveSteps<Ready, Outcome> {
  /** Begins at once, and holds up only what is saved of the same thing after it. */
  prepare(signal: AbortSignal): Promise<Ready>
  write(ready: Ready, turn: SaveTurn): Promise<Outcome>
}

export interface Save<Outcome> {
  readonly outcome: Promise<Outcome>
  /** Does nothing once the store has been asked. */
  cancel(): void
}

/** What is saved of one thing. */
export interface Saves<Change> {
  begin<Ready, Outcome>(change: Change, steps: SaveSteps<Ready, Outcome>): Save<Outcome>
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

/**
 * What forms save goes on without them, until the session is over. Of the same thing, it takes effect
 * in the order in which it was saved.
 */
export function createSaves<Change extends object>(
  owner: Pick<DesktopOwner<OwnedCore>, 'assertSession' | 'onChange'>,
) {
  const inTurn = createKeyedQueue()
  const underWay = new Map<string, readonly Change[]>()

  return ({ session, what, work }: SavesScope): Saves<Change> => {
    const key = `${session.generation} ${what}`
    const changes = () => underWay.get(key) ?? []

    function forget(change: Change): void {
      const others = changes().filter((other) => other !== change)
      if (others.length > 0) underWay.set(key, others)
      else underWay.delete(key)
    }

    async function run<Ready, Outcome>(
      { prepare, write }: SaveSteps<Ready, Outcome>,
      turn: SaveTurn,
    ): Promise<Outcome> {
      const { signal } = turn
      const ready = prepare(signal)
      ready.catch(() => {}) // it is told when its turn comes
      const written = async () => {
        const value = await ready
        signal.throwIfAborted()
        return write(value, turn)
      }
      return inTurn(key, () => orAborted(signal, written()))
    }

    return {
      coming: () => Object.assign({}, ...changes()),

      begin(change, steps) {
        const end = new AbortController()
        const { signal } = end
        let isCommitted = false

        function cancel(): void {
          if (isCommitted) return
          end.abort(new DesktopSessionError('ERR_CANCELLED'))
          forget(change)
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

        underWay.set(key, [...changes(), change])
        const stopListening = owner.onChange(endWithSession)
        const outcome = work
          .track(() => {
            const interruption = work.signal()
            interruption.addEventListener('abort', cancel, { once: true })
            return run(steps, { signal, commit }).finally(() =>
              interruption.removeEventListener('abort', cancel),
            )
          })
          .finally(() => {
            stopListening()
            forget(change)
          })
        return { outcome, cancel }
      },
    }
  }
}
