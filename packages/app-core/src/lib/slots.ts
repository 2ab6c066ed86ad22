/** Runs at most `limit` tasks at a time, and begins them in the order of the calls. */
export function createSlots(limit: number) {
  const waiting: (() => void)[] = []
  let free = limit

  return async <T>(task: () => T | Promise<T>): Promise<T> => {
    if (free > 0) free--
    else await new Promise<void>((begin) => waiting.push(begin))
    try {
      return await task()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else free++
    }
  }
}
