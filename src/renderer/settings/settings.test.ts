/*
 * Drives the settings in a real browser page, with the mouse, the keyboard and composed input.
 * openSettings brings the dialog up and returns helpers bound to that page. The tests steer the
 * main process's side through the page's program object: they read the commands sent, refuse some
 * of them and change the accounts. A complaint that a test has not taken out of the list fails it
 * at the end.
 */
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { ACCOUNT } from '../testing/open-page.ts'
import { followToasts } from '../testing/toasts.ts'

const browser = browserForTests()

async function openSettings() {
  const complaints: string[] = []
  const options = { account: ACCOUNT, locale: 'en' }
  const page = await browser.open('least', options, (line) => complaints.push(line))
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  await page.getByTestId('nav-settings').click()
  await page.getByRole('dialog').waitFor()
  // Waits for a heading with exactly this name, so it serves both as a check and as a pause until
  // the step is done.
  const title = (text: string) => page.getByRole('heading', { name: text, exact: true }).waitFor()
  const category = (name: string) =>
    page.getByRole('navigation').getByRole('button', { name, exact: true }).click()
  return { page, complaints, title, category, told: await followToasts(page), ...keyboardOf(page) }
}

/**
 * Empties the list as it reads, so each call gives only the commands since the last one.
 */
const profileCommands = (page: Page) =>
  page.evaluate(() => program.profile.commands.splice(0).map(({ action }) => action))

it('saves a name by keyboard, but not while it is composed, and leads back to its row', async () => {
  const { page, press, focused, reach, title, told } = await openSettings()
  await reach('李雷Name')
  await press('Enter')
  await title('Edit nickname')
  await page.locator('.profile-edit input:focus').waitFor()

  // A composition that is not finished yet is sent through the browser's own protocol, apart from
  // the plain key presses.
  const input = await page.context().newCDPSession(page)
  // Throws away what opening the editor has sent, so that the next look finds only what the
  // composition causes.
  await profileCommands(page)
  await press('Control+a')
  await input.send('Input.imeSetComposition', { text: 'mei', selectionStart: 3, selectionEnd: 3 })
  expect(await profileCommands(page)).toEqual([])
  await input.send('Input.insertText', { text: '梅' })
  // The composed character and 25 letters make 26, of which 20 are accepted: 梅 and 19 letters. The
  // field is expected to settle on the accepted text.
  await page.keyboard.type('a'.repeat(25))
  await page.waitForFunction(
    (value) => document.querySelector<HTMLInputElement>('.profile-edit input')?.value === value,
    `梅${'a'.repeat(19)}`,
  )

  await press('Enter')
  await told('Name saved')
  await title('Me')
  // The focus is back on the row of the nickname, whose text is the new value followed by its
  // label.
  expect(await focused()).toBe(`梅${'a'.repeat(19)}Name`)
}, 60_000)

it('closes by a click beside it, but not by the second of the two that have opened it', async () => {
  const { page } = await openSettings()
  const dialog = page.getByRole('dialog')
  await page.mouse.move(20, 300)
  // A click count of 2 marks this press as the second of a double click, whose first has opened
  // the dialog.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  expect(await dialog.isVisible()).toBe(true)
  await page.mouse.click(20, 300)
  await dialog.waitFor({ state: 'detached' })
})

it('leads out of the settings step by step, and never past an editor that stays open', async () => {
  const { page, complaints, press, title, category } = await openSettings()
  await page.getByTestId('settings-edit-username').click()
  await title('Edit username')
  // The editor cannot be left now, so choosing a category has to keep it open and say that it did
  // not work.
  await page.evaluate(() => program.profile.refused.set('leave-editor', 'ERR_BUSY'))
  await category('My card')
  await page.getByText("That didn't work").waitFor()
  await title('Edit username')
  // Takes the one expected complaint out, or the check at the end of the test would fail on it.
  expect(complaints.splice(0)).toHaveLength(1)
  await page.evaluate(() => program.profile.refused.clear())
  await category('Accounts')

  await page.getByTestId('accounts-add').click()
  await title('Add Identity')
  await page.getByRole('button', { name: 'Google' }).click()
  await title('Sign in with Google')
  // The first Escape goes from the provider back to the choice of logins, the second to the list
  // of accounts, and the third out of the settings.
  await press('Escape')
  await title('Add Identity')
  await press('Escape')
  await title('Accounts')
  // Leaving the login has to end the pairing too, not just hide its pane.
  expect(await page.evaluate(() => program.pairLogin.get().phase)).toBe('idle')
  await press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  // Whoever has come from the menu beside the chats is in the settings all the same.
  await page.getByTestId('nav-accounts').click()
  // Here the login alone has brought the settings up. Choosing a category closes it, and the
  // dialog must stay open nevertheless.
  await page.getByRole('menuitem', { name: 'Add Identity' }).click()
  await title('Add Identity')
  await category('My card')
  await title('My card')
}, 60_000)

it('goes to another account from the menu beside the chats, and removes one in the settings', async () => {
  const { page, press, category, told, focused } = await openSettings()
  await category('Accounts')
  await page.getByRole('button', { name: 'More' }).first().click()
  await page.getByRole('menuitem', { name: 'Remove Identity' }).press('Enter')
  const question = page.getByTestId('account-remove-confirm')
  await question.waitFor()
  expect(await focused()).toBe('Cancel')
  await question.getByRole('button', { name: 'Remove', exact: true }).click()
  // The removal is still under way, so Escape must not take the question away.
  await press('Escape')
  await expect(question.getAttribute('aria-busy')).resolves.toBe('true')
  // Plays the end of the removal: the dialog is gone and so is the account from the list.
  await page.evaluate(() => {
    const { change, query } = program.accounts
    const { identities } = query.get()
    if (identities.status !== 'ready') return
    const value = identities.value.filter(({ id }) => id !== 'account-1')
    change({ dialog: { kind: 'none' }, identities: { status: 'ready', value } })
  })
  await told('Identity removed')
  await press('Escape')

  await page.getByTestId('nav-accounts').click()
  const menu = page.getByRole('menu', { name: 'Accounts' })
  await menu.getByRole('menuitemradio').last().press('Enter')
  await page.getByRole('dialog', { name: 'Switching to' }).waitFor()
  await press('Escape')
  const sent = await page.evaluate(() => program.accounts.commands.map(({ command }) => command))
  // The whole list is compared, so this also shows that neither Escape has sent a command of its
  // own.
  expect(sent).toEqual([
    { action: 'request-remove', identityId: 'account-1' },
    { action: 'confirm' },
    { action: 'switch', identityId: 'account-2' },
  ])
}, 60_000)
