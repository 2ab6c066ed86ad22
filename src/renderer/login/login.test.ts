/*
 * Drives the welcome rotation with fake timers: a theme lasts 3000 ms, so 2999 must still show the
 * old one and 1 more the next.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { createLogin } from './login.ts'

it('turns the welcome page by itself, but not under the language picker', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const login = createLogin(createFakeBridge().bridge.desktopPairLogin)
  onTestFinished(login.close)
  const after = (ms: number) => {
    vi.advanceTimersByTime(ms)
    const { selectedTheme, themeChosen } = login.view.get()
    return themeChosen ? `${selectedTheme}, chosen` : selectedTheme
  }

  expect([after(2999), after(1)]).toEqual(['login', 'private'])

  login.chooseTheme('multidevice')
  expect([after(2999), after(1)]).toEqual(['multidevice, chosen', 'login'])

  // These 2999 ms count for nothing: the open picker clears the timer, and closing it through
  // chooseLanguage starts a full 3000 ms again.
  vi.advanceTimersByTime(2999)
  login.openPicker()
  expect(after(10_000)).toBe('login')
  login.chooseLanguage('ar')
  expect([after(2999), after(1)]).toEqual(['login', 'private'])
})
