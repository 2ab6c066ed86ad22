import type { Distance } from '@quorl/dev-network'
import { type BenchRow, median } from './compare.ts'

const FAR_MS = 200
const ROUNDS = 3

export interface Journey<T = unknown> extends Pick<BenchRow, 'measured'> {
  /** For how many answers in a row somebody may wait. */
  readonly target: number
  readonly rounds?: number
  /** Gets ready while the network is near. What it answers is measured. */
  prepare(): Promise<() => Promise<T>>
}

/** The ratio of its rows is the number of trips to the network and back. */
export function createTripCounter(distance: Distance) {
  async function runAt<T>(
    ms: number,
    { prepare }: Journey<T>,
  ): Promise<{ time: number; result: T }> {
    const run = await prepare()
    distance.ms = ms
    const start = performance.now()
    const result = await run()
    const time = performance.now() - start
    distance.ms = 0
    return { time, result }
  }

  const rowOf = (
    { measured, target }: Pick<Journey, 'measured' | 'target'>,
    times: readonly number[],
  ): BenchRow => ({
    measured,
    noticed: 'far from relays and stores',
    target,
    figure: median(times),
    floor: FAR_MS,
  })

  return {
    /** By how much longer it takes from afar. */
    async countTrips(journey: Journey): Promise<BenchRow> {
      const added: number[] = []
      for (let round = 0; round < (journey.rounds ?? ROUNDS); round++) {
        const near = await runAt(0, journey)
        const far = await runAt(FAR_MS, journey)
        added.push(far.time - near.time)
      }
      return rowOf(journey, added)
    },

    /** By the time that it says itself, for what may also wait without need. */
    async limitTrips(journey: Journey<number>): Promise<BenchRow> {
      const times: number[] = []
      for (let round = 0; round < ROUNDS; round++) {
        const { result } = await runAt(FAR_MS, journey)
        times.push(result)
      }
      return rowOf(journey, times)
    },
  }
}
