import { createSerialQueue } from '@quorl/app-core/lib'
import { type Access, createMapFile, type StringMap } from './map-file.ts'

interface Job {
  /** Returns what tells the caller, for when the result holds. */
  run(map: StringMap): () => void
  fail(error: unknown): void
}

interface Batch {
  readonly access: Access
  readonly writes: boolean
  readonly jobs: Job[]
}

export type SharedFile = ReturnType<typeof createSharedFile>

/** The one queue of a file, whichever stores its calls come from. */
function createSharedFile(path: string) {
  const file = createMapFile(path)
  const enqueue = createSerialQueue()
  let waiting: Batch | undefined

  async function perform({ access, writes, jobs }: Batch): Promise<void> {
    try {
      const stored = await file.load(access)
      const map = writes ? new Map(stored) : stored
      const answers = jobs.map((job) => job.run(map))
      if (writes) await file.save(access, map)
      for (const answer of answers) answer()
    } catch (error) {
      if (jobs.length === 1) jobs[0]?.fail(error)
      // What one of them asked for may be what failed, so each gets a try of its own.
      else for (const job of jobs) await perform({ access, writes, jobs: [job] })
    }
  }

  async function performNext(batch: Batch): Promise<void> {
    if (waiting === batch) waiting = undefined
    await perform(batch)
  }

  return {
    /** Calls of one kind that wait in a row share one look at the file and one write. */
    run<T>(access: Access, writes: boolean, operation: (map: StringMap) => T): Promise<T> {
      const { promise, resolve, reject } = Promise.withResolvers<T>()
      const job: Job = {
        run(map) {
          const result = operation(map)
          return () => resolve(result)
        },
        fail: reject,
      }
      if (waiting?.access === access && waiting.writes === writes) waiting.jobs.push(job)
      else {
        const batch = { access, writes, jobs: [job] }
        waiting = batch
        void enqueue(() => performNext(batch))
      }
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
