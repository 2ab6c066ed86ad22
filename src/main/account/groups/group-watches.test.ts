import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createGroupWatches } from './group-watches.ts'

const DAY_MS = 86_400_000

beforeEach(() => void vi.useFakeTimers({ now: 1_000 }))
afterEach(() => void vi.useRealTimers())

function watching(mute: { end?: number } = {}) {
  const running = new Set<string>()
  const notify = vi.fn()
  const watches = createGroupWatches({
    isActive: true,
    serverTimeNow: () => Date.now() + 500,
    muteEnd: () => mute.end,
    notify,
    startRefresh(groupId) {
      running.add(groupId)
      return () => running.delete(groupId)
    },
  })
  return { ...watches, running, notify }
}

it('refreshes a group once for all who look at it, and only while somebody can see that', () => {
  const { watch, setRefreshActive, running } = watching()
  const [first, second] = [watch('g'), watch('g')]
  first()
  first()
  expect([...running]).toEqual(['g'])
  setRefreshActive(false)
  expect(running.size).toBe(0)
  setRefreshActive(true)
  expect(running.size).toBe(1)
  second()
  expect(running.size).toBe(0)
})

it.each([10 / 1440, 40])(
  'tells of the end of a mute in %s days, by the clock of the server',
  (days) => {
    const mute = { end: Date.now() + 500 + days * DAY_MS }
    const { watch, notify } = watching(mute)
    const release = watch('g')
    vi.advanceTimersByTime(days * DAY_MS - 1)
    const before = notify.mock.calls.length
    vi.advanceTimersByTime(1)
    expect(notify.mock.calls.length).toBe(before + 1)
    expect(vi.getTimerCount()).toBe(0)
    release()
  },
)
