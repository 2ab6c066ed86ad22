/** How long a process lives, and what it does meanwhile. Whatever it still waits for then, never comes. */
export interface Life {
  read<T>(make: () => Promise<T>): Promise<T>
  /** Everything that outlives the process passes here: files, preferences, secrets, requests. */
  write<T>(what: string, make: () => Promise<T>): Promise<T>
}

export const immortal: Life = { read: (make) => make(), write: (_, make) => make() }

/** Ends when the process is about to make one write more than these. */
export function mortal(writes: number) {
  const { promise: death, resolve: die } = Promise.withResolvers<string>()
  const never = new Promise<never>(() => {})
  let left = writes

  const life: Life = {
    read: (make) => (left < 0 ? never : make()),
    write(what, make) {
      if (left-- > 0) return make()
      die(what)
      return never
    },
  }
  return { life, death }
}
