/*
 * Checks notifications with emitters that stand for the native ones and fire their events when a
 * test says so. `setUp` keeps each created notification in order, so a test can emit on one and
 * count how often it was closed. Fake timers show both that the timeout strikes and that it is
 * cleared.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createDesktopNotifications, type NotificationHost } from './index.ts'

beforeEach(() => {
  vi.useFakeTimers()
  return () => vi.useRealTimers()
})

/**
 * By default `show` does nothing, so a promise stays pending until the test emits an event or lets
 * the time run out.
 */
function setUp({ supported = true, show = () => {} } = {}) {
  const make = () => Object.assign(new EventEmitter(), { show, close: vi.fn() })
  const made: ReturnType<typeof make>[] = []
  const create = vi.fn<NotificationHost['create']>(() => {
    const native = make()
    made.push(native)
    return native
  })
  const host: NotificationHost = { isSupported: () => supported, create }
  const focusWindow = vi.fn()
  return { made, create, focusWindow, notifications: createDesktopNotifications(host, focusWindow) }
}

it('stay until they are clicked, which brings the window forward', async () => {
  const { made, create, focusWindow, notifications } = setUp()
  const shown = notifications.show('chat', 'Alice', '')
  // The notification exists already, because `show` runs up to its first wait before it returns.
  made[0].emit('show')
  await shown
  expect(create).toHaveBeenCalledWith({ title: 'Alice', body: '', silent: true })
  // Far beyond the timeout of 10 seconds, which the show event has cleared.
  vi.advanceTimersByTime(60_000)
  expect(made[0].close).not.toHaveBeenCalled()

  // Even if the window cannot be focused, the click must still close the notification.
  focusWindow.mockThrow(new Error('ERR_NO_WINDOW'))
  made[0].emit('click')
  expect([focusWindow, made[0].close].map((call) => vi.mocked(call).mock.calls.length)).toEqual([
    1, 1,
  ])
  // The click has removed the entry, so this must not close it a second time.
  notifications.dismiss('chat')
  expect(made[0].close).toHaveBeenCalledOnce()
})

it('replace each other under one id only', async () => {
  const { made, notifications } = setUp()
  // The second call cancels the first, as both use "a"; the third has its own id and stays.
  const outcomes = Promise.allSettled([
    notifications.show('a', 'first', ''),
    notifications.show('a', 'second', ''),
    notifications.show('b', 'third', ''),
  ])
  made[1].emit('show')
  // Cancels the second and third. The second was shown before, so its promise stays fulfilled
  // although it is closed now.
  notifications.dispose()
  expect(await outcomes).toMatchObject([
    { reason: { code: 'ERR_NOTIFICATION_CANCELLED' } },
    { status: 'fulfilled' },
    { reason: { code: 'ERR_NOTIFICATION_CANCELLED' } },
  ])
  for (const native of made) expect(native.close).toHaveBeenCalledOnce()
  await expect(notifications.show('a', 'late', '')).rejects.toThrow('ERR_NOTIFICATION_DISPOSED')
  expect(notifications.supported()).toBe(false)
})

describe('tell why nobody sees them', () => {
  // The number is how often `close` is called: not at all where the system has closed the
  // notification itself. The word "nothing" emits no event and leaves it to the timeout.
  it.each([
    ['failed', 'ERR_NOTIFICATION_FAILED', 1],
    ['close', 'ERR_NOTIFICATION_CLOSED', 0],
    ['nothing', 'ERR_NOTIFICATION_TIMEOUT', 1],
  ])('%s', async (event, code, closed) => {
    const { made, notifications } = setUp()
    const shown = notifications.show('a', 'title', 'body')
    if (event === 'failed') made[0].emit('failed', 'no daemon')
    if (event === 'close') made[0].emit('close')
    vi.advanceTimersByTime(10_000)
    await expect(shown).rejects.toThrow(code)
    expect(made[0].close).toHaveBeenCalledTimes(closed)
  })

  it('a desktop without notifications, a missing title, a system that throws', async () => {
    const { notifications: none } = setUp({ supported: false })
    await expect(none.show('a', 'title', '')).rejects.toThrow('ERR_NOTIFICATION_UNAVAILABLE')
    const broken = setUp({
      show() {
        throw new Error('no bus')
      },
    })
    // An empty title is refused before anything is created, so `made[0]` below belongs to the next
    // call.
    await expect(broken.notifications.show('a', '', '')).rejects.toThrow('ERR_NOTIFICATION_INPUT')
    await expect(broken.notifications.show('a', 'title', '')).rejects.toThrow('no bus')
    expect(broken.made[0].close).toHaveBeenCalledOnce()
    // The timer was started before the native call threw and must be cleared all the same.
    expect(vi.getTimerCount()).toBe(0)
  })
})
