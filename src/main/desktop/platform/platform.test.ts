import type { networkInterfaces } from 'node:os'
import { createListeners } from '@quorl/app-core/lib'
import { expect, it, onTestFinished, vi } from 'vitest'
import { interfacesOf } from './platform.ts'
import { bindUnreadBadge } from './unread-badge.ts'

it('knows a network by its addresses, in whatever order the system names them', () => {
  const address = (family: string, address: string, internal = false) => ({
    family,
    address,
    internal,
  })
  const [v4, v6] = [address('IPv4', '10.0.0.2'), address('IPv6', 'fe80::1')]
  const read = (found: unknown) => interfacesOf(found as ReturnType<typeof networkInterfaces>)
  const text = 'eth0:IPv4:10.0.0.2|eth0:IPv6:fe80::1|tun0:IPv4:10.0.0.2'

  expect(read({ lo: [address('IPv4', '127.0.0.1', true)], tun0: [v4], eth0: [v6, v4] })).toBe(text)
  expect(read({ eth0: [v4, v6], tun0: [v4] })).toBe(text)
})

function openBadge(platform = 'linux') {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warn.mockRestore())
  const [messages, prefs] = [createListeners<[]>(() => {}), createListeners<[]>(() => {})]
  const rows = [
    { unread: 2, isMuted: false },
    { unread: 3, isMuted: true },
  ]
  const setBadgeCount = vi.fn(() => true)
  const release = bindUnreadBadge({
    platform,
    messages: { snapshot: () => rows, subscribe: messages.add },
    prefs: { subscribeConvPrefs: prefs.add },
    counts: ({ isMuted }) => !isMuted,
    setBadgeCount,
  })
  return { warn, rows, setBadgeCount, release, messages, prefs }
}

it('counts at the icon what is unread and not muted, until the account is left', () => {
  const { rows, setBadgeCount, release, messages, prefs } = openBadge()
  messages.emit()
  rows[1].isMuted = false
  prefs.emit()
  rows[0].unread = 0
  messages.emit()
  release()
  messages.emit()
  expect(setBadgeCount.mock.calls).toEqual([[2], [5], [3], [0]])
})

it('says once that the desktop shows no badge, and again after it did', () => {
  const { warn, rows, setBadgeCount, messages } = openBadge()
  for (const isShown of [false, false, true, false]) {
    setBadgeCount.mockReturnValueOnce(isShown)
    rows[0].unread++
    messages.emit()
  }
  expect(warn).toHaveBeenCalledTimes(2)
})

it('leaves the icon of Windows alone', () => {
  const { setBadgeCount, release } = openBadge('win32')
  release()
  expect(setBadgeCount).not.toHaveBeenCalled()
})
