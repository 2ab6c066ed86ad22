import type { DesktopDatabase } from './ports.ts'

/** Bounds how long one commit keeps the process busy. */
const MAX_WRITES = 100

interface Write {
  /** What it returns answers the caller, once the result holds. */
  run(): Promise<() => void>
  fail(error: unknown): void
}

export type SharedCommit = ReturnType<typeof createSharedCommit>

/**
 * Writes that go into one transaction. A commit encrypts every page that was touched, which takes
 * several times as long as a row's own statement, and rows that come together share their pages.
 */
export function createSharedCommit(db: DesktopDatabase) {
  const writes: Write[] = []
  let begun = false

  async function commitTogether(): Promise<void> {
    const answers: (() => void)[] = []
    await db.withTransactionAsync(async () => {
      for (const { run } of writes) answers.push(await run())
    })
    for (const answer of answers) answer()
  }

  async function commitEach(): Promise<void> {
    for (const { run, fail } of writes) await run().then((answer) => answer(), fail)
  }

  return {
    takes: (other: DesktopDatabase) => other === db && !begun && writes.length < MAX_WRITES,

    /** Answers after the commit, as if the task had run alone. */
    add<T>(task: () => Promise<T>): Promise<T> {
      const { promise, resolve, reject } = Promise.withResolvers<T>()
      async function run() {
        const result = await task()
        return () => resolve(result)
      }
      writes.push({ run, fail: reject })
      return promise
    },

    /** Never fails: a failure reaches the caller whose write it was. */
    async commit(): Promise<void> {
      // Lets all promise chains run that need no input or timer: a page of messages is one of them.
      await new Promise(process.nextTick)
      begun = true
      await (writes.length === 1 ? commitEach() : commitTogether().catch(commitEach))
    },
  }
}
