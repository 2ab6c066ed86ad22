/*
 * Checks with a false clock and a store that keeps failing that the pauses grow, and that success
 * or leaving ends the tries.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createLaterTries } from './later-tries.ts'

it('asks ever more rarely until the store has answered, and never for an account that left', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const tryAgain = vi.fn(async () => {
    throw new Error('ERR_NETWORK')
  })
  const { note, forget } = createLaterTries(tryAgain)
  const pullsWithin = async (seconds: number) => {
    tryAgain.mockClear()
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    return tryAgain.mock.calls.length
  }

  note('did:vq:a', true)
  note('did:vq:a', true)
  // The second note adds no timer. The first try comes after 5 s and the next after 10 more, so 9
  // s bring none and the tenth brings one.
  expect([await pullsWithin(5), await pullsWithin(9), await pullsWithin(1)]).toEqual([1, 0, 1])
  note('did:vq:a', false)
  expect(await pullsWithin(3600)).toBe(0)
  // The success before this dropped the old pause, so it starts again at 5 s.
  note('did:vq:a', true)
  expect(await pullsWithin(5)).toBe(1)
  forget()
  expect(await pullsWithin(3600)).toBe(0)
})
