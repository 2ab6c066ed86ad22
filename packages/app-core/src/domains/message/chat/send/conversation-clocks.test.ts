/*
 * Checks the exact clock after each step, over storage that lives in memory. A restart is played
 * by building new clocks over the storage of the old ones: after `close` for an orderly end,
 * without it for a crash. The time is an argument of each step, so it can be set back or hours
 * ahead at will.
 */
import { expect, it, vi } from 'vitest'
import { createMessageDeps } from '../dependencies.ts'
import { memoryStorage } from '../session/testing/storage.ts'
import { createConversationClocks } from './conversation-clocks.ts'

const HOUR = 60 * 60 * 1000

function clocksOver(storage = memoryStorage()) {
  const deps = createMessageDeps()
  deps.configureMessageDeps(storage)
  return { ...createConversationClocks(deps), storage }
}

it('keeps each conversation in order over restarts, although the time was set back', async () => {
  const { advanceSendHlc, advanceRecvHlc, close, storage } = clocksOver()
  expect(await advanceSendHlc('a', 1000)).toEqual({ l: 1000, c: 0 })
  expect(await advanceRecvHlc('a', 1200, 2, 900)).toEqual({ l: 1200, c: 3 })
  expect(await advanceSendHlc('b', 900)).toEqual({ l: 900, c: 0 })
  await close()
  expect(await clocksOver(storage).advanceSendHlc('a', 900)).toEqual({ l: 1200, c: 4 })
})

it('keeps the own texts in order over a crash, behind a peer whose clock is ahead', async () => {
  const { advanceSendHlc, advanceRecvHlc, storage } = clocksOver()
  await advanceRecvHlc('a', 60_000, 0, 1000)
  // The receive left { l: 60000, c: 1 } in memory only. This send is ahead of its own time, so it
  // saves c = 2 at once, and the new clocks go on from there.
  expect(await advanceSendHlc('a', 1000)).toEqual({ l: 60_000, c: 2 })
  expect(await clocksOver(storage).advanceSendHlc('a', 5000)).toEqual({ l: 60_000, c: 3 })
})

it('refuses a message from far ahead, and stays as it was', async () => {
  const { advanceSendHlc, advanceRecvHlc } = clocksOver()
  await advanceSendHlc('a', 1000)
  // Neither call is awaited, so the send queues behind a receive that will fail, and has to start
  // from the clock before it.
  const received = advanceRecvHlc('a', HOUR, 0, 1000)
  const sent = advanceSendHlc('a', 1000)
  await expect(received).rejects.toThrow('HLC: 领先物理时钟过多')
  expect(await sent).toEqual({ l: 1000, c: 1 })
})

it('goes on from the time of the servers where it had run hours ahead', async () => {
  const { advanceSendHlc, advanceRecvHlc, close, storage } = clocksOver()
  await advanceSendHlc('a', 9 * HOUR)
  // Eight hours ahead is over the bound, so the step starts from zero and takes the given time.
  expect(await advanceSendHlc('a', HOUR)).toEqual({ l: HOUR, c: 0 })
  // Ahead once more, so that the two receives below meet such a clock both in storage and in
  // memory.
  await advanceSendHlc('a', 9 * HOUR)
  await close()
  const { advanceRecvHlc: receive } = clocksOver(storage)
  expect(await receive('a', HOUR, 4, HOUR)).toEqual({ l: HOUR, c: 5 })
  expect(await advanceRecvHlc('a', HOUR, 4, HOUR)).toEqual({ l: HOUR, c: 5 })
})

it('is written once for a page of messages, and works while nothing can be stored', async () => {
  const { advanceRecvHlc, close, storage } = clocksOver()
  const set = vi.spyOn(storage.kv, 'set')
  for (let c = 0; c < 50; c++) await advanceRecvHlc('a', 1000, c, 1000)
  await close()
  expect(set.mock.calls).toEqual([['chat.hlc.v1.a', { l: 1000, c: 50 }]])

  vi.spyOn(storage.kv, 'get').mockRejectedValue(new Error('the disk is busy'))
  set.mockRejectedValue(new Error('the disk is full'))
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(await advanceRecvHlc('b', 1000, 7, 1000)).toEqual({ l: 1000, c: 8 })
  await close()
  // The failed save left c = 8 in memory, and max(8, 0) + 1 gives 9.
  expect(await advanceRecvHlc('b', 1000, 0, 1000)).toEqual({ l: 1000, c: 9 })
  await close()
  warn.mockRestore()
})
