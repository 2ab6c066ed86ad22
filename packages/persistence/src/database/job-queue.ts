import { createSerialQueue } from '@quorl/app-core/lib'

const SLOW_RUN_MS = 1000
const SLOW_WAIT_MS = 3000

/** `ownerKey` names the peer or conversation that the job serves. */
export type DbWrite = <T>(task: () => Promise<T>, ownerKey?: string) => Promise<T>

/** One job at a time, in the order of the calls. A job that waits for another one never ends. */
export function createJobQueue(): DbWrite {
  const inTurn = createSerialQueue()

  return (task, ownerKey) => {
    const queued = performance.now()
    return inTurn(async () => {
      const started = performance.now()
      try {
        return await task()
      } finally {
        const run = Math.round(performance.now() - started)
        const wait = Math.round(started - queued)
        if (run > SLOW_RUN_MS || wait > SLOW_WAIT_MS) {
          const owner = ownerKey ? 'peer' : 'none'
          console.warn(`[db-slow] run=${run}ms wait=${wait}ms owner=${owner}`)
        }
      }
    })
  }
}
