/*
 * Each call of `startMediaTransferPerf` logs a start entry and returns functions that close over
 * one trace id and label, so that the entries of parallel transfers can be told apart. `measure`
 * wraps a synchronous stage and reports through `mark` or `fail`; code with asynchronous stages
 * calls those two itself.
 */
import { messageOf } from './errors.ts'

export interface TransferTiming {
  /**
   * A reading of `performance.now()`, not of `Date.now()`: `elapsed` subtracts it from the former.
   */
  readonly startedAt: number
  readonly bytes: number
  readonly chunkIndex?: number
}

export type MediaTransferPerf = ReturnType<typeof startMediaTransferPerf>

let lastTraceId = 0

/** Logs how long the stages of one transfer take. It logs no address. */
export function startMediaTransferPerf(
  kind: string,
  flow: 'send' | 'receive',
  expectedBytes?: number,
) {
  const traceId = ++lastTraceId
  const label = kind === 'video' ? '[BUG-410][video-perf]' : '[media-file-perf]'
  const elapsed = (startedAt: number) => Math.round(performance.now() - startedAt)

  function mark(stage: string, startedAt: number, bytes: number, chunkIndex?: number): void {
    const ms = elapsed(startedAt)
    console.log(label, { traceId, flow, stage, ms, bytes, chunkIndex })
  }

  function fail(stage: string, error: unknown, timing?: TransferTiming): void {
    // Without a timing this stays undefined, and spreading it below adds no fields.
    const measured = timing && {
      ms: elapsed(timing.startedAt),
      bytes: timing.bytes,
      chunkIndex: timing.chunkIndex,
    }
    console.warn(label, {
      traceId,
      flow,
      stage,
      failed: true,
      ...measured,
      ...describeFailure(error),
    })
  }

  console.log(label, { traceId, flow, stage: 'start', expectedBytes })
  return {
    mark,
    fail,

    /** Times the synchronous part of the work. */
    measure<T>(stage: string, bytes: number, chunkIndex: number | undefined, work: () => T): T {
      const startedAt = performance.now()
      try {
        const result = work()
        // Reached only if `work` returned, so a stage that throws gets a `fail` entry instead.
        mark(stage, startedAt, bytes, chunkIndex)
        return result
      } catch (error) {
        fail(stage, error, { startedAt, bytes, chunkIndex })
        throw error
      }
    },
  }
}

/** For the log: an address that an error names may be secret. */
export function describeFailure(error: unknown) {
  // `Object` turns null and undefined into an empty object, which can be destructured.
  const { code, status } = Object(error)
  return {
    code,
    status,
    message: messageOf(error).replace(/https?:\/\/[^\s)]*/gi, '[url]'),
  }
}
