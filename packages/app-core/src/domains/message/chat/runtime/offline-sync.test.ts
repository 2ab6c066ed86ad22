/*
 * Drives the one-at-a-time pass runner with passes that settle only when a test says so. Each
 * start of the work puts its promise in `ends` and its currency check in `checks`, so a test can
 * hold one pass open, queue callers behind it or reset it, and then see who gets which answer.
 */
import { expect, it, vi } from 'vitest'
import { createOfflineSync } from './offline-sync.ts'

/** Passes that end when and how the test says. */
function passes() {
  const ends: PromiseWithResolvers<number>[] = []
  const checks: (() => boolean)[] = []
  const sync = createOfflineSync((isCurrent) => {
    const end = Promise.withResolvers<number>()
    ends.push(end)
    checks.push(isCurrent)
    return end.promise
  })
  return {
    sync,
    ends,
    checks,
    // A pass starts a microtask after `run`, and a queued one only once its predecessor has
    // settled, so a test must wait before it touches `ends[n - 1]`.
    started: (n: number) => vi.waitFor(() => expect(ends[n - 1]).toBeDefined()),
  }
}

it('runs one pass, and one more for all who asked meanwhile', async () => {
  const { sync, ends, started } = passes()
  const first = sync.run(true)
  await started(1)
  const late = [sync.run(true), sync.run(true)]
  // Without `afterCurrent` a busy runner answers -1 at once and queues nothing.
  expect(await sync.run()).toBe(-1)
  ends[0].resolve(2)
  expect(await first).toBe(2)
  await started(2)
  ends[1].resolve(3)
  // Both late callers share the second pass, and each gets 2 + 3 = 5.
  expect(await Promise.all(late)).toEqual([5, 5])
  await sync.idle()
  expect([ends.length, sync.busy]).toEqual([2, false])
})

it.each([
  ['did not run', (end: PromiseWithResolvers<number>) => end.resolve(-1), -1],
  ['failed', (end: PromiseWithResolvers<number>) => end.reject(new Error('lost')), 'lost'],
])('says that a pass %s to those who waited behind it', async (_, end, answer) => {
  const { sync, ends, started } = passes()
  const first = sync.run().catch((error) => error.message)
  await started(1)
  const second = sync.run(true).catch((error) => error.message)
  // The queued pass still starts and brings 1, but its waiter gets the first outcome instead of a
  // sum.
  end(ends[0])
  await started(2)
  ends[1].resolve(1)
  expect([await first, await second]).toEqual([answer, answer])
})

it('answers at once when it is reset, and takes nothing from the pass that still runs', async () => {
  const { sync, ends, checks, started } = passes()
  const waiting = [sync.run()]
  await started(1)
  waiting.push(sync.run(true))
  sync.reset()
  expect(await Promise.all(waiting)).toEqual([-1, -1])
  expect(checks[0]()).toBe(false)

  const next = sync.run()
  await started(2)
  // The stale 9 is dropped, because its pass is no longer the active one.
  ends[0].resolve(9)
  ends[1].resolve(1)
  expect(await next).toBe(1)
  expect(ends).toHaveLength(2)
})
