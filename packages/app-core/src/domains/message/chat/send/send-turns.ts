export type SendTurns = ReturnType<typeof createSendTurns>

/** Tells each send to a peer when the one that was asked for before it has ended. */
export function createSendTurns() {
  const last = new Map<string, Promise<void>>()

  return async <T>(peer: string, send: (before: Promise<void>) => Promise<T>): Promise<T> => {
    const before = last.get(peer) ?? Promise.resolve()
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    last.set(peer, ended)
    try {
      return await send(before)
    } finally {
      end()
      if (last.get(peer) === ended) last.delete(peer)
    }
  }
}
