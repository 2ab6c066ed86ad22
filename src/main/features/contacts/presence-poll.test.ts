import { expect, it, onTestFinished, vi } from 'vitest'
import { createPresencePoll } from './presence-poll.ts'

it('asks again for as long as somebody is looked at, and at once for those who come into sight', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let watched = ['alice']
  const answer = Promise.withResolvers<void>()
  const load = vi.fn((_: readonly string[]) => answer.promise)
  const poll = createPresencePoll({ watched: () => [...watched], load })
  const asked = () => load.mock.calls.splice(0).map(([dids]) => dids)

  poll.update()
  watched = ['alice', 'bob']
  poll.update()
  expect(asked()).toEqual([['alice']])
  answer.resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(asked()).toEqual([['alice', 'bob']])

  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked()).toEqual([watched, watched])
  watched = []
  poll.update()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked()).toEqual([])
  expect(vi.getTimerCount()).toBe(0)
})
