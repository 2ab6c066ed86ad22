import { createSerialQueue, type SerialQueue } from './serial-queue.ts'

/** Runs the tasks of one key one at a time, in the order of the calls; those of others beside them. */
export function createKeyedQueue() {
  const queues = new Map<string, { readonly inTurn: SerialQueue; tasks: number }>()

  return async <T>(key: string, task: () => T | Promise<T>): Promise<T> => {
    const queue = queues.get(key) ?? { inTurn: createSerialQueue(), tasks: 0 }
    queues.set(key, queue)
    queue.tasks++
    try {
      return await queue.inTurn(task)
    } finally {
      if (--queue.tasks === 0) queues.delete(key)
    }
  }
}
