import { sleep } from '../../../../lib/index.ts'

const MAX_BUSY_MS = 10

/** Called between the steps of long work, it lets the rest of the program run every few milliseconds. */
export function createPauses() {
  let since = performance.now()

  return async function pause(): Promise<void> {
    if (performance.now() - since < MAX_BUSY_MS) return
    await sleep(0)
    since = performance.now()
  }
}
