import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { didKey } from '@quorl/app-core/lib'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { chatWith, openNetwork, signedIn } from '../headless/chats.ts'
import { scanCode } from './desk.ts'
import { dropOnChat } from './dropping.ts'
import { isWith } from './login-desk.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

it('leaves an account in the middle of an upload with the viewer open, and later removes it', async () => {
  const net = await openNetwork()
  const carol = await signedIn(net)
  const { page, desk, account: alice, openChat } = await seat(net, onTestFinished)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const accounts = page.getByTestId('nav-accounts')
  const other = page.locator('.quick-accounts [aria-checked=false]')
  await accounts.click()
  await page.getByRole('menuitem', { name: 'Add Identity' }).click()
  const bob = net.phone.createAccount()
  await net.phone.pair(bob, await scanCode(page))
  await isWith(page, bob)
  await (await chatWith(carol.desk, bob.did)).write('hello Bob')
  await openChat()

  const path = join(desk.desktop.home, 'photo.jpg')
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: 'red' } })
  writeFileSync(path, await photo.jpeg().toBuffer())
  const send = async () => {
    await dropOnChat(page, path)
    await page.getByRole('dialog').getByRole('button', { name: '发送' }).click()
  }
  const tiles = page.locator('.message .media-tile')
  const delivered = page.locator('.message img[alt="已送达"]')
  await send()
  await delivered.waitFor()
  const upload = net.faults.on({ path: 'PUT /objects/' }, 'silent')
  await send()
  await expect.poll(() => upload.hits, PATIENCE).toBeGreaterThan(0)

  // A store may answer only once the user looks at something else, so the question comes above that.
  await tiles.first().click()
  const viewer = page.locator('.media-viewer')
  await viewer.waitFor()
  await accounts.dispatchEvent('click')
  await other.dispatchEvent('click')
  const question = page.getByRole('alertdialog', { name: 'Transfers in progress' })
  await question.waitFor()
  // By the mouse: what lies around the dialog can't be reached, and so it seems to the driver.
  await question.getByRole('button', { name: 'Continue' }).click({ force: true })
  await isWith(page, alice)
  expect([await viewer.count(), await tiles.count()]).toEqual([0, 0])

  upload.lift()
  await accounts.click()
  await other.click()
  await isWith(page, bob)
  await openChat()
  await tiles.last().click({ button: 'right', force: true })
  await page.getByRole('menuitem', { name: '重新发送' }).click()
  await expect.poll(() => delivered.count(), PATIENCE).toBe(2)

  await accounts.click()
  await other.click()
  await isWith(page, alice)
  const ofBob = () =>
    readdirSync(desk.desktop.profile, { recursive: true, encoding: 'utf8' }).filter((file) =>
      file.includes(didKey(bob.did)),
    )
  expect(ofBob().join()).toContain('.media')
  await page.getByTestId('nav-settings').click()
  await page.getByRole('dialog', { name: 'Me' }).getByRole('button', { name: 'Accounts' }).click()
  await press('More')
  await page.getByRole('menuitem', { name: 'Remove Identity' }).click()
  await press('Remove')
  await expect.poll(() => page.locator('[data-account-id]').count(), PATIENCE).toBe(1)
  expect(ofBob()).toEqual([])
}, 240_000)
