const HARD_TTL_MS = 7 * 24 * 3_600_000

/** When something was learnt, on the servers' clock, and for how long it holds. */
export interface Dated {
  readonly at: number
  readonly ttlMs: number
}

/** An entry from the future was written before the clock was corrected: nobody knows its age. */
export function isFresh({ at, ttlMs }: Dated, now: number): boolean {
  const age = now - at
  return age >= 0 && age < ttlMs
}

/** Good enough to go on with while a fresh one is fetched. */
export const isUsable = ({ at }: Pick<Dated, 'at'>, now: number): boolean =>
  Math.abs(now - at) < HARD_TTL_MS
