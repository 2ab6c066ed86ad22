/** The relays that were reached, in that order, and the one in use. */
export function createRing(isConnected: (relay: string) => boolean) {
  const reached = new Set<string>()
  let current: string | undefined

  return {
    get current() {
      return current
    },

    /** Answers whether the relay took the place of another one. */
    add(relay: string, isPreferred: boolean): boolean {
      reached.add(relay)
      if (relay === current || (current !== undefined && !isPreferred)) return false
      const replaces = current !== undefined
      current = relay
      return replaces
    },

    /** Moves from this relay to the next one that is still connected, if there is any. */
    advance(failed: string): boolean {
      const relays = [...reached]
      const at = relays.indexOf(failed)
      const next = [...relays.slice(at + 1), ...relays.slice(0, at)].find(isConnected)
      current = next ?? current
      return next !== undefined
    },
  }
}
