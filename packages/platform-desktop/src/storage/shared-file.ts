import { createSerialQueue } from '@quorl/app-core/lib'
import { type Access, createMapFile, type StringMap } from './map-file.ts'

interface Job {
  readonly writes: boolean
  /** Applies the call to the map. What it returns answers the caller, once the result holds. */
  run(map: StringMap): () => void
  fail(error: unknown): void
}

interface Batch {
  readonly access: Access
  readonly jobs: Job[]
}

export type SharedFile = ReturnType<typeof createSharedFile>

/** The one queue of a file, whichever stores its calls come from. */
function createSharedFile(path: string) {
  const file = createMapFile(path)
  const enqueue = createSerialQueue()
  /** The last batch in the queue, until its turn comes. */
  let waiting: Batch | undefined

  async function perform({ access, jobs }: Batch): Promise<void> {
    const unanswered = [...jobs]
    try {
      const stored = await file.load(access)
      // Reads in front of the first write need not wait for the disk.
      while (unanswered[0]?.writes === false) unanswered.shift()?.run(stored)()
      if (unanswered.length === 0) return
      const map = new Map(stored)
      const answers = unanswered.map((job) => job.run(map))
      await file.save(access, map)
      for (const answer of answers) answer()
    } catch (error) {
      if (unanswered.length === 1) unanswered[0].fail(error)
      // What one of them asked for may be what failed, so each gets a try of its own.
      else for (const job of unanswered) await perform({ access, jobs: [job] })
    }
  }

  function openBatch(access: Access): Batch {
    const batch: Batch = { access, jobs: [] }
    void enqueue(() => {
      if (waiting === batch) waiting = undefined
      return perform(batch)
    })
    return batch
  }

  return {
    /**
     * Calls that wait in a row share one look at the file and one write. Each sees what those before
     * it did, and none is told of a change before it is on the disk.
     */
    run<T>(access: Access, writes: boolean, operation: (map: StringMap) => T): Promise<T> {
      const { promise, resolve, reject } = Promise.withResolvers<T>()
      if (waiting?.access !== access) waiting = openBatch(access)
      waiting.jobs.push({
        writes,
        run(map) {
          const result = operation(map)
          return () => resolve(result)
        },
        fail: reject,
      })
      return promise
    },

    drained: (): Promise<void> => enqueue(() => {}),
  }
}

const open = new Map<string, { file: SharedFile; users: number }>()

export function acquireFile(path: string): SharedFile {
  const entry = open.get(path) ?? { file: createSharedFile(path), users: 0 }
  entry.users++
  open.set(path, entry)
  return entry.file
}

/** With its last user gone, nothing of the file stays in memory. */
export function releaseFile(path: string): void {
  const entry = open.get(path)
  if (entry && --entry.users === 0) open.delete(path)
}
