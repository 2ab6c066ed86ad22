export type Listeners<Values extends unknown[]> = ReturnType<typeof createListeners<Values>>

/** A listener that fails is reported, and the others still hear of the event. */
export function createListeners<Values extends unknown[]>(onFailure: (error: unknown) => void) {
  const listeners = new Set<{ call(...values: Values): void }>()

  return {
    get size() {
      return listeners.size
    },

    /** Each call adds a listener, even for the same function. The remover tells whether it was there. */
    add(call: (...values: Values) => void): () => boolean {
      const listener = { call }
      listeners.add(listener)
      return () => listeners.delete(listener)
    },

    /** Reaches those who listen now, except for any that another one removes meanwhile. */
    emit(...values: Values): void {
      for (const listener of [...listeners]) {
        if (!listeners.has(listener)) continue
        try {
          listener.call(...values)
        } catch (error) {
          onFailure(error)
        }
      }
    },

    clear: () => listeners.clear(),
  }
}
