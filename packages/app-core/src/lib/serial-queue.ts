/** Runs tasks one at a time, in the order of the calls. A failure reaches its own caller alone. */
export function createSerialQueue() {
  let last: Promise<void> = Promise.resolve()

  return async <T>(task: () => T | Promise<T>): Promise<T> => {
    const before = last
    const { promise, resolve: done } = Promise.withResolvers<void>()
    last = promise
    await before
    try {
      return await task()
    } finally {
      done()
    }
  }
}

export type SerialQueue = ReturnType<typeof createSerialQueue>
