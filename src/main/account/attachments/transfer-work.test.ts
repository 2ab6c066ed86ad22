import { expect, it, vi } from 'vitest'
import { createAccountTransferWork } from './transfer-work.ts'

it('refuses new work while it is held, and lets running work go on', async () => {
  const work = createAccountTransferWork()
  const { promise: step, resolve } = Promise.withResolvers<void>()
  const running = work.track(() => step.then(() => work.run(() => 'nested')))
  const release = work.hold()
  expect(() => work.run(() => {})).toThrow('ERR_BUSY')
  expect(work.hold).toThrow('ERR_BUSY')
  resolve()
  expect(await running).toBe('nested')
  release()
  expect(work.run(() => 'new')).toBe('new')
})

it('waits for what it interrupts, which stays interrupted while new work is not', async () => {
  const work = createAccountTransferWork()
  const [tracked, later] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const sending = work.track(() => tracked.promise)
  const straggler = work.run(() => later.promise.then(work.interruptedSend))
  const finish = vi.fn(async () => {})
  const interrupted = work.interrupt(finish)
  await expect(work.interrupt(finish)).rejects.toThrow('ERR_BUSY')
  expect(() => work.run(() => {})).toThrow('ERR_TRANSFER_INTERRUPTED')
  expect([work.pending(), finish.mock.calls]).toEqual([true, []])

  tracked.reject(new Error('aborted'))
  await Promise.allSettled([sending, interrupted])
  later.resolve()
  expect([work.pending(), finish.mock.calls.length]).toEqual([false, 1])
  expect([await straggler, work.run(work.interruptedSend)]).toEqual([true, false])
})

it('takes nothing once it is closed, even if an interruption ends later', async () => {
  const work = createAccountTransferWork()
  await work.interrupt(async () => work.close())
  expect(() => work.run(() => {})).toThrow('ERR_TRANSFER_INTERRUPTED')
  expect(work.hold).toThrow('ERR_BUSY')
})
