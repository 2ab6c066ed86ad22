import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { PATIENCE } from './screen.ts'
import { aliceAndBob } from './two-people.ts'

/** Drops the files onto the open chat, as from the file manager. */
async function drop(page: Page, files: readonly string[]): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const zone = await page.locator('[data-desktop-file-drop="enabled"]').boundingBox()
  if (!zone) throw new Error('the chat takes no files')
  const [x, y] = [zone.x + zone.width / 2, zone.y + zone.height / 2]
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [...files], dragOperationsMask: 1 }
    await session.send('Input.dispatchDragEvent', { type, x, y, data })
  }
}

it('takes pictures and a document from one window to the other', { timeout: 300_000 }, async () => {
  const { alice, bob } = await aliceAndBob(onTestFinished)
  await Promise.all([alice.openChat(), bob.openChat()])
  const path = (name: string) => join(alice.desk.desktop.home, name)
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: 'red' } })
  writeFileSync(path('photo.jpg'), await photo.jpeg().toBuffer())
  writeFileSync(path('notes.txt'), 'notes')

  await drop(alice.page, [path('photo.jpg'), path('notes.txt')])
  await alice.page.getByRole('textbox', { name: '添加说明' }).fill('The beach')
  await alice.page.getByRole('dialog').getByRole('button', { name: '发送' }).click()

  for (const { page } of [alice, bob]) {
    const messages = page.locator('.message')
    await messages.getByText('The beach').waitFor()
    await messages.locator('.file-name[title="notes.txt"]').waitFor()
    const tile = page.locator('.media-tile > img')
    const width = () => tile.evaluate((image: HTMLImageElement) => image.naturalWidth)
    await expect.poll(width, PATIENCE).toBeGreaterThan(100)
  }
  await bob.page.getByRole('button', { name: /^下载 · / }).click()
  await bob.page.getByRole('button', { name: 'image.jpg', exact: true }).click()
  const viewer = bob.page.locator('.media-viewer')
  const shown = viewer.locator('.viewer-canvas img')
  const width = () => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(width, PATIENCE).toBe(900)
  await bob.page.keyboard.press('Escape')
  await viewer.waitFor({ state: 'detached' })
})
