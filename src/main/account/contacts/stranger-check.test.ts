/*
 * Drives `createStrangerCheck` under fake timers, with reads that stay open until a test resolves
 * them by hand. `write` starts a check for each DID without waiting, and `passed` collects those
 * let through, so a test sees who had to wait for which read.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createStrangerCheck } from './stranger-check.ts'

function check() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const known = new Set<string>()
  const reads: PromiseWithResolvers<void>[] = []
  const passed: string[] = []
  const confirmStranger = createStrangerCheck({
    isStranger: (did) => !known.has(did),
    restore() {
      reads.push(Promise.withResolvers())
      return reads.at(-1)?.promise ?? Promise.reject()
    },
  })
  const write = (...dids: string[]) =>
    dids.forEach((did) => void confirmStranger(did).then(() => passed.push(did)))
  return { known, reads, passed, write, settle: (ms = 0) => vi.advanceTimersByTimeAsync(ms) }
}

it('lets nobody pass on a read that began before they wrote, unless it names them', async () => {
  const { known, reads, passed, write, settle } = check()
  write('eve')
  await settle()
  write('bob', 'mallory')
  // Bob waits on the first read and is known once it ends, so he passes. Mallory is still a
  // stranger then and needs a second read, which begins after the pause of 3000 ms.
  known.add('bob')
  reads[0]?.resolve()
  await settle()
  expect(passed.sort()).toEqual(['bob', 'eve'])
  await settle(3000)
  reads[1]?.resolve()
  await settle()
  expect(passed).toEqual(['bob', 'eve', 'mallory'])
})

it('has the store asked only now and then, however much strangers write', async () => {
  const { reads, passed, write, settle } = check()
  for (let seconds = 0; seconds < 30; seconds++) {
    write('eve', 'mallory')
    await settle(1000)
    reads.at(-1)?.resolve()
  }
  // Starts at least three seconds apart fit at most eleven times into thirty seconds: 0, 3 and so
  // on up to 30.
  expect(reads.length).toBeLessThan(12)
  await settle(4000)
  reads.at(-1)?.resolve()
  await settle()
  expect(passed).toHaveLength(60)
})
