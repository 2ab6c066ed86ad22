/*
 * Drives the login pages in a browser with real keys and clicks. States are pushed in through the
 * page's program object, and the tests read back the DOM, the focus and the commands that were
 * asked for. The steps within a test build on each other, so their order matters.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import type { ExternalLoginState, PasswordPrompt } from '../../../bridge/login/index.ts'
import { browserForTests } from '../../testing/browser-for-tests.ts'
import { keyboardOf } from '../../testing/keyboard.ts'

const browser = browserForTests()

/**
 * The inner function runs in the page, where program lives. It cannot reach the test's variables,
 * so the state is handed over as an argument.
 */
const publish = (page: Page, state: ExternalLoginState) =>
  page.evaluate((state) => program.externalLogin.publish(state), state)

it('keeps a password for another try, and forgets it once the browser has to be asked again', async () => {
  const page = await browser.open('least', { locale: 'en' })
  const { press, focused, reach } = keyboardOf(page)
  const ask = (prompt: PasswordPrompt, attemptId = 'a') =>
    publish(page, { phase: 'password', attemptId, channel: 'google', prompt })
  const field = page.getByRole('textbox', { name: 'Enter password' })

  await ask({ status: 'input' })
  await field.waitFor()
  expect(await focused()).toBe('Enter password')
  // The field is still empty, so this must send nothing: the list checked below has one entry,
  // from the second Enter.
  await press('Enter')
  // The spaces at both ends must survive. That is why the entry below has two spaces before the
  // word: one after 'password', one typed.
  await page.keyboard.type(' horse ')
  await press('Enter')
  expect(await page.evaluate(() => program.externalLogin.asked)).toEqual(['password  horse '])

  await ask({ status: 'verifying' })
  // Showing the password has to work even while the field is disabled.
  await page.getByRole('button', { name: 'Show password' }).click()
  expect([await field.inputValue(), await field.isDisabled()]).toEqual([' horse ', true])
  expect(await field.getAttribute('type')).toBe('text')

  await ask({ status: 'wrong-password' })
  await page.getByRole('alert').getByText('Wrong password').waitFor()
  expect([await field.inputValue(), await focused()]).toEqual([' horse ', 'Enter password'])

  // The page's key goes from 'a false' to 'a true' here, and to 'b false' with the next attempt.
  // Each change mounts a new page, which drops the typed text and hides the password again.
  await ask({ status: 'authorization-expired' })
  await field.waitFor({ state: 'detached' })
  await reach('Authorize again')
  await press('Enter')
  await page.getByText('Sign in to Google in your browser').waitFor()
  await ask({ status: 'input' }, 'b')
  expect([await field.inputValue(), await field.getAttribute('type')]).toEqual(['', 'password'])
})

it('leaves the second click of a double click to what the first has hit', async () => {
  const page = await browser.open('usual', { locale: 'en' })
  // Both clicks hit the same point, though the first may already have changed what is there.
  const twice = (name: string, position: { x: number; y: number }) =>
    page.getByRole('button', { name }).dblclick({ position })
  await twice('Get started', { x: 180, y: 44 }) // where "Apple" comes
  await page.getByRole('img', { name: 'Sign in with QR code' }).waitFor()
  await twice('Apple', { x: 87, y: 6 }) // where "Cancel" comes
  await publish(page, {
    phase: 'failed',
    attemptId: 'a',
    channel: 'wallet',
    reason: 'connect-timeout',
  })
  await twice('Scan again', { x: 20, y: 18 }) // the same
  await page.getByText('Connecting').waitFor()
  // Three double clicks, two commands: 'Get started' asks for nothing here, and no second click
  // has cancelled what the first began.
  expect(await page.evaluate(() => program.externalLogin.asked)).toEqual(['start apple', 'retry a'])
})

it('lets nobody past the news that this device was removed before they have confirmed it', async () => {
  const complaints: string[] = []
  const page = await browser.open('usual', { locale: 'en' }, (line) => complaints.push(line))
  await page.getByRole('button', { name: 'Get started' }).waitFor()
  const { press, focused } = keyboardOf(page)
  await page.evaluate(() => program.removal.happen())
  const dialog = page.getByRole('dialog', { name: 'This device has been removed' })
  await dialog.waitFor()

  await press('Escape', 'Escape', 'Tab')
  expect([await dialog.isVisible(), await focused()]).toEqual([true, 'Got it'])

  await press('Enter') // the program is busy
  await expect.poll(() => complaints.length).toBe(1)
  // The first Enter tries again, the second must add nothing. So there are two different entries
  // in all, one for the failed try and one for this, and still one complaint.
  await press('Enter', 'Enter')
  await dialog.waitFor({ state: 'detached' })
  expect(await page.evaluate(() => new Set(program.removal.confirmed).size)).toBe(2)
  expect(complaints).toHaveLength(1)
})
