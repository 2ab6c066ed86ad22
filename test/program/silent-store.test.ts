/*
 * Holds every upload open without an answer and checks that the user can still leave each dialog
 * and go on writing. It goes through attachments, then the avatar in the settings, then the
 * picture of a new group. One counter of uploads runs through all three parts, so their order and
 * the expected numbers belong together.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { giveFile } from '../../tools/desktop/file-dialog.ts'
import { openNetwork } from '../headless/chats.ts'
import { dropOnChat } from './dropping.ts'
import { PATIENCE } from './screen.ts'
import { seat, writeFirst } from './two-people.ts'

it('lets every dialog be left, in each way, while a store is silent', async () => {
  const net = await openNetwork()
  const { page, desk, account, openChat, write } = await seat(net, onTestFinished)
  await writeFirst(net, net.phone.createAccount(), account.did, 'hello')
  await openChat()
  const file = (name: string) => join(desk.desktop.home, name)
  const photo = sharp({ create: { width: 90, height: 60, channels: 3, background: 'red' } })
  writeFileSync(file('photo.png'), await photo.png().toBuffer())
  writeFileSync(file('notes.txt'), 'notes')
  // Uploads get no answer at all, neither success nor failure, so nothing but the user's own
  // action can end a wait.
  const uploads = net.faults.on({ path: 'PUT /objects/' }, 'silent')
  // The count is a running total over the whole test, not one for each dialog.
  const begun = (count: number) => expect.poll(() => uploads.hits, PATIENCE).toBe(count)

  const gone = (dialog: Locator) => dialog.waitFor({ state: 'detached' })
  const pressEscape = () => page.keyboard.press('Escape')
  // Cancel and confirm share a class and are told apart by place: the first in the footer cancels,
  // the last confirms.
  const cancel = (dialog: Locator) => dialog.locator('footer .primary-button').first().click()
  const cross = (dialog: Locator) => dialog.locator('.dialog-heading .icon-button').last().click()
  const confirm = (dialog: Locator) => dialog.locator('footer .primary-button').last().click()

  const files = page.locator('.attachment-dialog')
  await dropOnChat(page, file('photo.png'), file('notes.txt'))
  await confirm(files)
  await gone(files)
  await begun(2)
  await write('the files are on their way')
  // Two attachments and the text make three; the 'hello' is the other person's and doesn't count.
  expect(await page.locator('.message[data-mine=true]').count()).toBe(3)

  const settings = page.locator('.settings-dialog')
  const back = () => settings.locator('.settings-back').click()
  const close = () => settings.locator('[data-settings-close]').click()
  await page.getByTestId('nav-settings').click()
  for (const [at, leave] of [pressEscape, back, close].entries()) {
    await page.getByTestId('settings-edit-avatar').click()
    // The cancel comes before the file is given, and the preview must show the picture all the
    // same.
    await page.getByTestId('settings-edit-cancel').click()
    await giveFile(desk.desktop, file('photo.png'))
    await settings.locator('.profile-avatar-preview img').waitFor()
    await page.getByTestId('settings-edit-save').click()
    // Follows the two attachments, so the three rounds expect 3, 4 and 5.
    await begun(at + 3)
    // The next round goes on in the settings without opening them again, so only the last way may
    // close them altogether.
    await leave()
    await gone(settings.locator('.profile-avatar-preview'))
  }
  await gone(settings)

  await page.getByRole('button', { name: '新建聊天' }).click()
  await page.getByRole('menuitem', { name: '新建隐私群' }).click()
  await page.getByRole('textbox', { name: '群名称' }).fill('周末')
  await page.getByRole('button', { name: '创建', exact: true }).click()
  await gone(page.getByRole('dialog'))
  await page.locator('.chat-header button[aria-expanded=false]').last().click()
  const group = page.getByTestId('group-edit')
  for (const [at, leave] of [cancel, pressEscape, cross].entries()) {
    await page.locator('.details-panel-action').click()
    await group.locator('.avatar-change').click()
    await page.locator('.group-avatar-menu').getByRole('menuitem').last().click()
    await giveFile(desk.desktop, file('photo.png'))
    // Waits for the chosen picture to show, as confirming earlier could save the group without it.
    await group.locator('img[src*="/draft/"]').waitFor()
    await confirm(group)
    // Five uploads came before, so these rounds expect 6, 7 and 8.
    await begun(at + 6)
    await leave(group)
    await gone(group)
  }
}, 300_000)
