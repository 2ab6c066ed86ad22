/*
 * Fills the records with 256 running commands, then checks who is refused, who is recognised and
 * who is dropped.
 */
import { expect, it, vi } from 'vitest'
import { createCommandRecords } from './command-records.ts'

it('makes room by the oldest settled command, and never by one that still runs', async () => {
  const onSettled = vi.fn()
  const { run, operations } = createCommandRecords(() => 'ERR_SEND_FAILED', onSettled)
  const running = Array.from({ length: 256 }, () => Promise.withResolvers<void>())
  for (const [index, { promise }] of running.entries()) run(`r${index}`, 'a', () => promise)

  const work = vi.fn()
  expect(() => run('next', 'a', work)).toThrow('ERR_BUSY')
  // A known request is recognised before room is sought, so it gets through even when full.
  run('r0', 'a', work)
  expect(work).not.toHaveBeenCalled()

  // r9 settles first, yet r5 must go: age counts from the start of a command.
  running[9].resolve()
  running[5].reject(new Error('lost'))
  await vi.waitFor(() => expect(onSettled).toHaveBeenCalledTimes(2))
  expect(operations().r5).toEqual({ status: 'failed', error: { code: 'ERR_SEND_FAILED' } })
  run('next', 'a', work)
  const { r0, r5, r9, next } = operations()
  expect([r0, r5, r9, next].map((operation) => operation?.status)).toEqual([
    'pending',
    undefined,
    'succeeded',
    'succeeded',
  ])
})
