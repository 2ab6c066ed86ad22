import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { giveFile } from '../../tools/desktop/file-dialog.ts'
import { readCode } from '../../tools/desktop/read-code.ts'
import { openNetwork } from '../headless/chats.ts'
import { PATIENCE } from './screen.ts'
import { seat, writeFirst } from './two-people.ts'

it('shows somebody else the name and the pictures that were chosen, and gives them the card', async () => {
  const net = await openNetwork()
  const { page, desk, account } = await seat(net, onTestFinished)
  net.phone.present(net.phone.createAccount(), { username: 'barbara' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const edit = (field: string) => page.getByTestId(`settings-edit-${field}`).click()
  const { home } = desk.desktop

  await page.getByTestId('nav-settings').click()
  await edit('nickname')
  await page.getByRole('textbox', { name: 'Name' }).fill('Ann')
  await press('Save')
  await edit('username')
  const username = page.getByRole('textbox', { name: 'Username' })
  await username.fill('barbara')
  await press('Save')
  await page.getByText('That username is taken').waitFor()
  await username.fill('annabel')
  await press('Save')
  await edit('avatar')
  await page.locator('[data-avatar-id="animals-02"]').click()
  await press('Set as photo')
  await edit('avatar')
  await page.locator('[data-avatar-id="animals-02"][aria-pressed=true]').waitFor()
  await page.keyboard.press('Escape')

  const bob = await seat(net, onTestFinished)
  await writeFirst(net, account, bob.account.did, 'hello')
  await bob.openChat()
  await bob.page.locator('.conversation-row', { hasText: 'Ann' }).waitFor()
  await bob.page.locator('.conversation-row img[src*="animals-02"]').waitFor()

  const [bad, good, code] = ['bad.png', 'good.png', 'code.png'].map((name) => join(home, name))
  writeFileSync(bad, 'no picture')
  const photo = sharp({ create: { width: 90, height: 60, channels: 3, background: 'red' } })
  writeFileSync(good, await photo.png().toBuffer())
  await edit('avatar')
  await press('Upload image')
  await giveFile(desk.desktop, bad)
  await page.getByText('Unable to read this image').waitFor()
  await press('Upload image')
  await giveFile(desk.desktop, good)
  await page.locator('.profile-avatar-preview img').waitFor()
  const upload = net.faults.on({ path: 'PUT /objects/', times: 1 }, { delay: 1_000 })
  await press('Set as photo')
  await expect.poll(() => upload.hits, PATIENCE).toBe(1)
  await press('Close')
  await page.getByText('Photo updated').waitFor()
  await page.getByTestId('nav-settings').click()

  await page.getByRole('button', { name: 'My card' }).click()
  const link = `quorl://did/${account.did.slice('did:vq:'.length)}`
  await page.getByRole('img', { name: 'My card' }).waitFor()
  expect(readCode(await page.screenshot())).toBe(link)
  await press('Save QR code')
  await giveFile(desk.desktop, code)
  await expect.poll(() => readCode(readFileSync(code)), PATIENCE).toBe(link)
  await press('Share contact')
  await page.getByRole('checkbox').first().click()
  await press('Forward')
  await page.getByRole('dialog', { name: 'Forward to' }).waitFor({ state: 'detached' })

  await bob.page.locator('.message', { hasText: 'Ann' }).waitFor()
  await bob.kill()
  const later = await bob.desk.start()
  const photoOf = later.conversation.locator('.avatar img:not([src*="animals-02"])').first()
  await expect
    .poll(() => photoOf.evaluate((image: HTMLImageElement) => image.naturalWidth), PATIENCE)
    .toBeGreaterThan(0)
  await later.openChat()
  await later.page.getByRole('button', { name: '聊天信息' }).click()
  await later.page.getByRole('complementary').getByText('@annabel').waitFor()
}, 300_000)
