/*
 * Checks how the code for the phone and the other ways to sign in take turns, against a fake
 * bridge. Each test starts from openCode, and some then swap the client's start or cancel for one
 * that fails or is held back. Results are read from what is shown and from the calls listed in
 * asked.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createFakeBridge } from '../../testing/fake-bridge.ts'
import { createLogin } from '../login.ts'

/** The login pages of a window that shows a code for the phone. */
async function openCode() {
  const { bridge, externalLogin } = createFakeBridge()
  // Keeps the expected warnings out of the test output, and lets a test check that one was given.
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const { client } = externalLogin
  const login = createLogin(bridge.desktopPairLogin, client)
  onTestFinished(login.close)
  await login.start()
  return {
    ...login,
    client,
    asked: externalLogin.asked,
    warn,
    // An outside sign-in goes before the pairing screen: its phase is given alone unless it is
    // idle. Otherwise screen and phase are joined, as in 'pair, waiting-scan'.
    shown: () => {
      const { login: pair, external } = login.view.get()
      return external.phase === 'idle' ? `${pair.screen}, ${pair.state.phase}` : external.phase
    },
  }
}

it('hides the code while somebody signs in another way, and has a new one for them after that', async () => {
  const { chooseMethod, returnToPairing, view, asked, shown } = await openCode()
  const { qr } = view.get().login

  await chooseMethod('google')
  expect([shown(), view.get().login.qr]).toEqual(['awaiting-browser', undefined])

  await returnToPairing()
  expect(asked).toEqual(['start google', 'cancel external-1'])
  expect(shown()).toBe('pair, waiting-scan')
  expect(view.get().login.qr).not.toBe(qr)
})

it('cancels what begins only after the user has gone back, or after the page has gone', async () => {
  for (const leave of ['back', 'close'] as const) {
    const pages = await openCode()
    const { promise: isThere, resolve: arrive } = Promise.withResolvers<void>()
    const { start } = pages.client
    // Holds the start back until arrive() is called, so the user has left before there is an
    // attempt. Its id comes too late to be wanted and has to be cancelled at once.
    pages.client.start = (input) => isThere.then(() => start(input))

    const started = pages.chooseMethod('wallet')
    pages[leave]()
    arrive()
    await started

    expect(pages.asked).toEqual(['start wallet', 'cancel external-1'])
    if (leave === 'back') expect(pages.shown()).toBe('welcome, idle')
  }
})

it.each([
  ['refused', async () => ({ ok: false, error: { code: 'ERR_STALE_SESSION' } }) as const],
  ['lost on its way', () => Promise.reject(new Error('ERR_IPC_TIMEOUT'))],
])('shows a new code when the start of another way is %s', async (_, start) => {
  const { client, chooseMethod, shown, warn } = await openCode()
  client.start = start
  await chooseMethod('apple')
  expect(shown()).toBe('pair, waiting-scan')
  expect(warn).toHaveBeenCalledWith('[desktop-login] start_failed', expect.anything())
})

it('leaves the user on the welcome page who went there while the last login came to its end', async () => {
  const { client, chooseMethod, returnToPairing, back, shown } = await openCode()
  await chooseMethod('google')
  const { promise: isOver, resolve: end } = Promise.withResolvers<void>()
  const { cancel } = client
  client.cancel = (attemptId) => isOver.then(() => cancel(attemptId))

  // The return waits for the held cancel, back() comes in between, and only then does end() let
  // the cancel finish. The late return must notice this and not put the code over the welcome
  // page.
  const returned = returnToPairing()
  back()
  end()
  await returned

  expect(shown()).toBe('welcome, idle')
})
