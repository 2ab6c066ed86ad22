import { hostOf } from './addresses.ts'

const BACKGROUND_SLOTS_PER_HOST = 3

export type Lanes = ReturnType<typeof createLanes>

/** Reads that may wait go three at a time to each host, so that they never hold up the others. */
export function createLanes() {
  const lanes = new Map<string, { running: number; waiting: (() => void)[] }>()

  return async function inBackgroundLane<T>(base: string, task: () => Promise<T>): Promise<T> {
    const key = hostOf(base) ?? base
    const lane = lanes.get(key) ?? { running: 0, waiting: [] }
    lanes.set(key, lane)

    if (lane.running < BACKGROUND_SLOTS_PER_HOST) lane.running++
    else await new Promise<void>((start) => lane.waiting.push(start))
    try {
      return await task()
    } finally {
      // The slot passes on as it is: nobody who comes now can take it from the one who waited.
      const next = lane.waiting.shift()
      if (next) next()
      else lane.running--
    }
  }
}
