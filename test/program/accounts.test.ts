import { newLogin } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { scanCode, signIn } from './desk.ts'
import { isWith, openLoginDesk } from './login-desk.ts'
import { onScreen, PATIENCE } from './screen.ts'
import { writeFirst } from './two-people.ts'

it('adds an account beside the first, goes back and forth, and lets both write to each other', async () => {
  const { net, program } = await openLoginDesk(onTestFinished)
  const { page, openChat, composer, write, lines } = onScreen(await program.page())
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const alice = net.phone.createAccount()
  await signIn(net, alice, page)

  const accounts = page.getByTestId('nav-accounts')
  await accounts.click()
  await page.getByRole('menuitem', { name: 'Add Identity' }).click()
  const bob = net.phone.createAccount(newLogin('google', 'bob'), { password: 'horse' })
  net.state.chosen = bob.did
  await press('Google')
  await page.getByRole('textbox', { name: 'Enter password' }).fill('horse')
  await press('Log In')
  await isWith(page, bob)

  await writeFirst(net, alice, bob.did, 'hello Bob')
  await openChat()
  const held = net.faults.on({ push: true, account: bob.did }, 'cut')
  await write('hello Alice')
  const switchToOther = async () => {
    await accounts.click()
    await page.locator('.quick-accounts [aria-checked=false]').click()
  }
  await switchToOther()
  const question = page.getByRole('alertdialog', { name: 'Transfers in progress' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  held.lift()
  await expect.poll(lines, PATIENCE).toContainEqual(['hello Alice', 'sent'])
  await composer.fill('a draft')

  await switchToOther()
  await isWith(page, alice)
  await openChat()
  await expect.poll(lines, PATIENCE).toContainEqual(['hello Alice', 'theirs'])
  expect(await composer.inputValue()).toBe('')

  await page.getByTestId('nav-settings').click()
  const settings = page.getByRole('dialog', { name: 'Me' })
  await settings.getByRole('button', { name: 'Accounts' }).click()
  await press('More')
  await page.getByRole('menuitem', { name: 'Remove Identity' }).click()
  await press('Remove')
  await expect.poll(() => page.locator('[data-account-id]').count(), PATIENCE).toBe(1)
  await press('Sign out')
  await press('Get started')
  net.phone.endorse(alice, await scanCode(page)) // whose device it still is
  await isWith(page, alice)
  await openChat()
  await expect.poll(lines, PATIENCE).toContainEqual(['hello Alice', 'theirs'])
  expect(program.lines.join('\n')).not.toMatch(/eyJ|horse/)
}, 240_000)

it('asks for a new sign-in where the phone has removed the other account from here', async () => {
  const { net, program } = await openLoginDesk(onTestFinished)
  const { page } = onScreen(await program.page())
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  await signIn(net, alice, page)
  await page.getByTestId('nav-accounts').click()
  await page.getByRole('menuitem', { name: 'Add Identity' }).click()
  await net.phone.pair(bob, await scanCode(page))
  await isWith(page, bob)

  net.phone.unlink(alice)
  await page.getByTestId('nav-accounts').click()
  await page.locator('.quick-accounts [aria-checked=false]').click()
  await page.getByRole('alertdialog', { name: 'Please sign in again' }).waitFor()
  await press('Sign in')
  await net.phone.pair(alice, await scanCode(page))
  await isWith(page, alice)
  expect(await page.getByRole('dialog').count()).toBe(0)
}, 240_000)
