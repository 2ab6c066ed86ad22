import { createSlots } from '../../lib/index.ts'
import { hostOf } from './addresses.ts'

const BACKGROUND_SLOTS_PER_HOST = 3

export type Lanes = ReturnType<typeof createLanes>

/** Reads that may wait go three at a time to each host, so that they never hold up the others. */
export function createLanes() {
  const lanes = new Map<string, ReturnType<typeof createSlots>>()

  return async function inBackgroundLane<T>(base: string, task: () => Promise<T>): Promise<T> {
    const key = hostOf(base) ?? base
    const lane = lanes.get(key) ?? createSlots(BACKGROUND_SLOTS_PER_HOST)
    lanes.set(key, lane)
    return lane(task)
  }
}
