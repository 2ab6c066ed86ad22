import { LONGEST_WAIT_MS } from './schedule.ts'

/** One timer for many deadlines, which are on the clock of `now`. */
export function createWakeups(now: () => number, wake: () => void) {
  const deadlines = new Map<string, number>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function arm(): void {
    clearTimeout(timer)
    if (deadlines.size === 0) return
    const wait = Math.min(...deadlines.values()) - now()
    timer = setTimeout(ring, Math.min(Math.max(0, wait), LONGEST_WAIT_MS))
  }

  function ring(): void {
    for (const [id, at] of deadlines) {
      if (at <= now()) deadlines.delete(id)
    }
    arm()
    wake()
  }

  return {
    schedule(id: string, at: number): void {
      deadlines.set(id, at)
      arm()
    },
    cancel(id: string): void {
      if (deadlines.delete(id)) arm()
    },
    clear(): void {
      deadlines.clear()
      arm()
    },
  }
}
