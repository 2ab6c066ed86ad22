export type SessionLock = ReturnType<typeof createSessionLock>

/**
 * All ratchet state is read, advanced and written back in sections that this runs one at a time.
 * The program has one lock. A section that asks for it again waits for itself forever.
 */
export function createSessionLock() {
  const waiting = { high: [] as (() => void)[], normal: [] as (() => void)[] }
  let held = false

  /** Among those that wait, the high ones go first: somebody watches them. */
  return async function withSessionLock<T>(
    section: () => T | Promise<T>,
    { priority = 'normal' }: { priority?: 'high' | 'normal' } = {},
  ): Promise<T> {
    if (held) await new Promise<void>((enter) => waiting[priority].push(enter))
    held = true
    try {
      return await section()
    } finally {
      const next = waiting.high.shift() ?? waiting.normal.shift()
      // It stays held, so that nobody comes in between.
      if (next) next()
      else held = false
    }
  }
}
