import { createSerialQueue } from '@quorl/app-core/lib'
import type { DesktopDatabase } from './ports.ts'
import { createSharedCommit, type SharedCommit } from './shared-commit.ts'

const SLOW_RUN_MS = 1000
const SLOW_WAIT_MS = 3000

/**
 * `ownerKey` names the peer or conversation that the job serves. A job that is one statement on a
 * database may name that as `commitsOn`: such jobs share a commit while they follow each other, and
 * each runs once more, alone, if that fails.
 */
export type DbWrite = <T>(
  task: () => Promise<T>,
  ownerKey?: string,
  commitsOn?: DesktopDatabase,
) => Promise<T>

/** One job at a time, in the order of the calls. A job that waits for another one never ends. */
export function createJobQueue(): DbWrite {
  const inTurn = createSerialQueue()
  /** The last job in the queue, if further writes may join it. */
  let shared: SharedCommit | undefined

  function enqueue<T>(task: () => Promise<T>, ownerKey?: string): Promise<T> {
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

  return (task, ownerKey, commitsOn) => {
    if (!commitsOn) {
      shared = undefined
      return enqueue(task, ownerKey)
    }
    if (!shared?.takes(commitsOn)) {
      shared = createSharedCommit(commitsOn)
      void enqueue(shared.commit, ownerKey)
    }
    return shared.add(task)
  }
}
