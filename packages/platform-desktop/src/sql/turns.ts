import { setImmediate } from 'node:timers'

const MAX_BUSY_MS = 8

const nextImmediates = () => new Promise<void>((resolve) => setImmediate(resolve))

/**
 * Called between the steps of a long chain, it lets the event loop take what has come in from the
 * window. Unlike a timer it costs no time where nothing waits.
 */
export function createTurns() {
  let since = performance.now()

  return async function letOthersIn(): Promise<void> {
    if (performance.now() - since < MAX_BUSY_MS) return
    // The first ones may run before the loop looks for new input, the next ones run after.
    await nextImmediates()
    await nextImmediates()
    since = performance.now()
  }
}
