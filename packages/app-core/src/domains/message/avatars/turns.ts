/** Lets no more than `most` tasks run at a time; the others wait for their turn. */
export function createTurns(most: number) {
  const waiting: (() => void)[] = []
  let free = most

  return async <T>(task: () => Promise<T>): Promise<T> => {
    if (free > 0) free--
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await task()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else free++
    }
  }
}
