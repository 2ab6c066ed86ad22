type Write = () => Promise<unknown>

const REPEAT_MS = 5_000

/**
 * Writes that nobody waits for. One that fails, as on a full disk, is kept and made again until
 * it succeeds or a later one under the same key takes its place.
 */
export function createWrites(onFailure: (error: unknown) => void) {
  const latest = new Map<unknown, Write>()
  const failed = new Map<unknown, Write>()
  /** Once all that was started has ended: one promise, because thousands may wait for it at once. */
  let settled = Promise.resolve()
  let timer: ReturnType<typeof setTimeout> | undefined

  async function attempt(key: unknown, write: Write): Promise<void> {
    failed.delete(key)
    latest.set(key, write)
    try {
      await write()
    } catch (error) {
      if (latest.get(key) === write) failed.set(key, write)
      onFailure(error)
      timer ??= setTimeout(repeatFailed, REPEAT_MS)
    } finally {
      if (latest.get(key) === write) latest.delete(key)
    }
  }

  function start(key: unknown, write: Write): void {
    const work = attempt(key, write)
    const before = settled
    settled = work.then(() => before)
  }

  function repeatFailed(): void {
    clearTimeout(timer)
    timer = undefined
    for (const [key, write] of [...failed]) start(key, write)
  }

  return {
    start,

    /** Whether all that was started before is written. What had failed is tried once more. */
    async flush(): Promise<boolean> {
      const keys = [...latest.keys(), ...failed.keys()]
      repeatFailed()
      do await settled
      while (keys.some((key) => latest.has(key)))
      return !keys.some((key) => failed.has(key))
    },
  }
}
