import { settledWithin } from '../../../../lib/index.ts'

/** The longest that a message waits for those before it to the same peer. */
const SEND_ORDER_MAX_WAIT_MS = 15_000

/**
 * Gives each send its place among those to the same peer, at the call. It prepares beside the
 * others, and calls `awaitTurn` before it does what must follow them.
 */
export function createSendTurns() {
  const last = new Map<string, Promise<void>>()

  return async <T>(
    peer: string,
    send: (awaitTurn: () => Promise<void>) => Promise<T>,
  ): Promise<T> => {
    const before = last.get(peer) ?? Promise.resolve()
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    last.set(peer, ended)
    let hasWaited = false

    function release(): void {
      end()
      if (last.get(peer) === ended) last.delete(peer)
    }

    try {
      return await send(async () => {
        await settledWithin(SEND_ORDER_MAX_WAIT_MS, before)
        hasWaited = true
      })
    } finally {
      // A call signal, or a send that failed early, must not let the next one overtake the last.
      if (hasWaited) release()
      else void before.then(release)
    }
  }
}
