/** What a pass answers that did not run, apart from one that brought nothing. */
export const DID_NOT_RUN = -1

export type OfflineSync = ReturnType<typeof createOfflineSync>

/**
 * Runs one pass at a time. Whoever needs what came after the running one began joins the one pass
 * that follows it.
 */
export function createOfflineSync(work: (isCurrent: () => boolean) => Promise<number>) {
  let active: PromiseWithResolvers<number> | undefined
  let queued: PromiseWithResolvers<number> | undefined

  function start(pass: PromiseWithResolvers<number>): void {
    active = pass
    const isCurrent = () => active === pass
    // What the caller still does in this turn belongs before the pass.
    const running = Promise.resolve().then(() => (isCurrent() ? work(isCurrent) : DID_NOT_RUN))

    function end(settle: () => void): void {
      if (!isCurrent()) return
      const next = queued
      active = queued = undefined
      settle()
      if (next) start(next)
    }
    running.then(
      (count) => end(() => pass.resolve(count)),
      (error) => end(() => pass.reject(error)),
    )
  }

  return {
    get busy() {
      return active !== undefined
    },

    /** What the pass answered; with `afterCurrent` the sum of the running one and the next. */
    async run(afterCurrent = false): Promise<number> {
      if (!active) {
        const pass = Promise.withResolvers<number>()
        start(pass)
        return pass.promise
      }
      if (!afterCurrent) return DID_NOT_RUN
      queued ??= Promise.withResolvers()
      const outcomes = await Promise.allSettled([active.promise, queued.promise])
      let sum = 0
      for (const outcome of outcomes) {
        if (outcome.status === 'rejected') throw outcome.reason
        if (outcome.value < 0) return DID_NOT_RUN
        sum += outcome.value
      }
      return sum
    },

    async idle(): Promise<void> {
      while (active) await Promise.allSettled([active.promise, queued?.promise])
    },

    /** Answers everybody at once. A pass that runs is told by its check. */
    reset(): void {
      const passes = [active, queued]
      active = queued = undefined
      for (const pass of passes) pass?.resolve(DID_NOT_RUN)
    },
  }
}
