import { AsyncLocalStorage } from 'node:async_hooks'
import { DesktopSessionError } from '../../desktop/session-error.ts'

export type AccountTransferWork = ReturnType<typeof createAccountTransferWork>

/**
 * Everything that an account sends. It can be refused for a while, and it can be interrupted: what
 * began before that stays interrupted in all that follows from it.
 */
export function createAccountTransferWork() {
  const context = new AsyncLocalStorage<AbortSignal | undefined>()
  const tracked = new Set<Promise<unknown>>()
  let generation = new AbortController()
  let isHeld = false
  let isClosed = false

  function abort(): void {
    generation.abort(new DesktopSessionError('ERR_TRANSFER_INTERRUPTED'))
  }

  const currentSignal = () => context.getStore() ?? generation.signal
  const accepting = () => !isHeld || context.getStore() !== undefined

  /** What fails at once fails here and now. */
  function run<T>(operation: () => T): T {
    if (!accepting()) throw new DesktopSessionError('ERR_BUSY')
    const signal = currentSignal()
    signal.throwIfAborted()
    return context.run(signal, operation)
  }

  return {
    run,
    /** That of the work which asks, or of whatever would begin now. */
    signal: currentSignal,
    accepting,

    /** An interruption waits for it. */
    async track<T>(operation: () => Promise<T>): Promise<T> {
      const work = run(operation)
      tracked.add(work)
      try {
        return await work
      } finally {
        tracked.delete(work)
      }
    },

    pending: (): boolean => tracked.size > 0,

    /** Whether this was begun by something that has been interrupted since. */
    interruptedSend: (): boolean => context.getStore()?.aborted ?? false,

    /** For what outlives the send that happens to need it first, such as a connection. */
    outside: <T>(operation: () => T): T => context.run(undefined, operation),

    /** Refuses whatever does not belong to running work. The answer lets it pass again. */
    hold(): () => void {
      if (isHeld || isClosed) throw new DesktopSessionError('ERR_BUSY')
      isHeld = true
      return () => {
        isHeld = false
      }
    },

    /** Runs the last step once nothing is under way any more. */
    async interrupt(finish: () => Promise<void>): Promise<void> {
      if (generation.signal.aborted) throw new DesktopSessionError('ERR_BUSY')
      abort()
      try {
        await Promise.allSettled(tracked)
        await finish()
      } finally {
        if (!isClosed) generation = new AbortController()
      }
    },

    close(): void {
      isClosed = true
      abort()
    },
  }
}
