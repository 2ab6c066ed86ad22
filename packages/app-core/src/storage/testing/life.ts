/** How long a process lives, and what it does meanwhile. Whatever it still waits for then, never comes. */
export interface Life {
  read<T>(make: () => Promise<T>): Promise<T>
  /** Everything that outlives the process passes here: files, preferences, secrets, requests. */
  write<T>(what: string, make: () => Promise<T>): Promise<T>
}

export const immortal: Life = { read: (make) => make(), write: (_, make) => make() }

/** Makes so many writes, and ends just before or just after the next one. `death` names that. */
export function mortal(writes: number, side: 'before' | 'after' = 'before') {
  const { promise: death, resolve: die } = Promise.withResolvers<string>()
  const never = new Promise<never>(() => {})
  let left = writes

  const life: Life = {
    read: (make) => (left < 0 ? never : make()),
    async write(what, make) {
      if (left < 0) return never
      if (left-- > 0) return make()
      if (side === 'after') await make().catch(() => {}) // a write that fails kills all the same
      die(what)
      return never
    },
  }
  /** Ends it now, with whatever it still does in the background. */
  function kill(): void {
    left = -1
  }
  /** Its last write may still be on its way. */
  const isEnding = (): boolean => left < 0
  return { life, death, kill, isEnding }
}
