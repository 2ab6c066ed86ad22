import { setImmediate } from 'node:timers/promises'
import { onTestFinished, vi } from 'vitest'

/** Every time limit and pause of the gateways. */
const DELAYS_MS = [200, 250, 1_500, 4_000, 8_000, 12_000, 20_000]
const NEVER_MS = 2 ** 31 - 1

/**
 * Stops the device's clocks, and lets the gateways' timers run out only when the test says so. Fake
 * timers would stop those of the sockets and of the local network too.
 */
export function holdTime() {
  const { setTimeout: set, clearTimeout: clear } = globalThis
  const held = new Map<NodeJS.Timeout, { ms: number; run(): void }>()

  // In the middle of a second, which is what a Date header is taken to mean.
  vi.setSystemTime(new Date().setMilliseconds(500))
  const monotonic = vi.spyOn(performance, 'now').mockReturnValue(0)
  vi.stubGlobal('setTimeout', (run: () => void, ms: number, ...args: []) => {
    if (!DELAYS_MS.includes(ms)) return set(run, ms, ...args)
    const timer = set(() => {}, NEVER_MS).unref()
    held.set(timer, { ms, run: () => run(...args) })
    return timer
  })
  vi.stubGlobal('clearTimeout', (timer: NodeJS.Timeout) => {
    held.delete(timer)
    clear(timer)
  })

  const timersOf = (ms: number) => [...held].filter(([, timer]) => timer.ms === ms)

  function expire(ms: number): void {
    for (const [timer, { run }] of timersOf(ms)) {
      clearTimeout(timer)
      run()
    }
  }

  onTestFinished(async () => {
    // Work in the background is brought to its end: the next test shares this process.
    while (held.size > 0) {
      for (const ms of DELAYS_MS) expire(ms)
      await setImmediate()
    }
    monotonic.mockRestore()
    vi.unstubAllGlobals()
    vi.useRealTimers()
  })

  return {
    /** How many timers of this length are running. */
    running: (ms: number): number => timersOf(ms).length,
    expire,
  }
}

/** Waits for what the network does by itself, for as long as a busy machine may need. */
export const until = (condition: () => boolean): Promise<unknown> =>
  vi.waitUntil(condition, { timeout: 30_000, interval: 5 })
