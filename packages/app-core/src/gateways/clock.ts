import { coreLog, hasCode } from '../lib/index.ts'
import { hostOf } from './http/index.ts'

/** A Date header counts whole seconds: the middle of that second is the best guess. */
const DATE_TRUNCATION_MS = 500
const MAX_RTT_MS = 5_000
const SAMPLE_TTL_MS = 30 * 60_000
const AGREE_MS = 5_000
const APPLY_THRESHOLD_MS = 2_000
const TRACED_CHANGE_MS = 1_000

/** The offset that at least two services agree on. */
export function confirmedMedian(offsets: readonly number[]): number | undefined {
  const sorted = offsets.toSorted((a, b) => a - b)
  const middle = sorted.length >> 1
  const agree = (a: number, b: number) => Math.abs(sorted[a] - sorted[b]) <= AGREE_MS
  if (sorted.length < 2) return
  if (sorted.length % 2 === 0) {
    return agree(middle - 1, middle) ? (sorted[middle - 1] + sorted[middle]) / 2 : undefined
  }
  return agree(middle - 1, middle) || agree(middle, middle + 1) ? sorted[middle] : undefined
}

/** A service took the request's time for too old or too new. */
export const isClockRejection = (error: unknown): boolean => hasCode(error, 'ERR_REPLAY_SUSPECTED')

/** Stays the same until the device's clock is set, or the device sleeps. */
const wallClockOrigin = (): number => Date.now() - performance.now()

export type ServerClock = ReturnType<typeof createServerClock>

/** The services' time, estimated from their answers. Offsets are local time minus theirs. */
export function createServerClock() {
  const samples = new Map<string, { offsetMs: number; at: number }>()
  let confirmed: number | undefined
  let appliedOffset = 0
  let rejectedDespiteCalibration = false
  let origin = wallClockOrigin()

  /** Offsets from before the device's clock was set would outvote the true ones for half an hour. */
  function dropSamplesIfClockWasSet(): void {
    const before = origin
    origin = wallClockOrigin()
    if (Math.abs(origin - before) > AGREE_MS) samples.clear()
  }

  function recompute(now: number): void {
    const recent = [...samples.values()].filter(({ at }) => now - at <= SAMPLE_TTL_MS)
    const median = confirmedMedian(recent.map(({ offsetMs }) => offsetMs))
    if (median === undefined) return
    confirmed = Math.round(median)
    appliedOffset = Math.abs(confirmed) >= APPLY_THRESHOLD_MS ? confirmed : 0
  }

  return {
    /** Any answer of a service will do, whatever its status. */
    observeServerDate(url: string, date: string | null, sentAt: number, receivedAt: number): void {
      const host = hostOf(url)
      const serverMs = Date.parse(date ?? '')
      const rttMs = receivedAt - sentAt
      if (!host || Number.isNaN(serverMs) || rttMs < 0 || rttMs > MAX_RTT_MS) return

      const offsetMs = Math.round((sentAt + receivedAt) / 2 - (serverMs + DATE_TRUNCATION_MS))
      dropSamplesIfClockWasSet()
      samples.set(host, { offsetMs, at: receivedAt })
      const before = appliedOffset
      recompute(receivedAt)
      if (Math.abs(appliedOffset - before) >= TRACED_CHANGE_MS) {
        const fields = { host, offsetMs: appliedOffset, rttMs, servers: samples.size }
        coreLog().trace('clock.offset', fields)
      }
    },

    serverTimeNow: (): number => Date.now() - appliedOffset,
    clockSkewMs: (): number | undefined => confirmed,

    /** Signing anew does not help any more: a request was refused although its time was corrected. */
    noteClockRejection(): void {
      if (rejectedDespiteCalibration) return
      rejectedDespiteCalibration = true
      coreLog().trace('clock.rejected', { skewMs: confirmed })
    },
    clockRejectedDespiteCalibration: (): boolean => rejectedDespiteCalibration,
  }
}
