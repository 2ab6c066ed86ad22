import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { openNetwork } from '../headless/chats.ts'
import { dropOnChat } from './dropping.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

it('finds a picture again that was sent to a privacy group', { timeout: 180_000 }, async () => {
  const net = await openNetwork()
  const { page, desk, composer } = await seat(net, onTestFinished)
  await page.getByRole('button', { name: '新建聊天' }).click()
  await page.getByRole('menuitem', { name: '新建隐私群' }).click()
  await page.getByRole('textbox', { name: '群名称' }).fill('Nobody')
  await page.getByRole('button', { name: '创建', exact: true }).click()
  await composer.waitFor()

  const path = join(desk.desktop.home, 'photo.jpg')
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: 'red' } })
  writeFileSync(path, await photo.jpeg().toBuffer())
  await dropOnChat(page, path)
  await page.getByRole('dialog').getByRole('button', { name: '发送' }).click()
  const widthOf = (selector: string) => () =>
    page.locator(selector).evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(widthOf('.message .media-tile > img'), PATIENCE).toBeGreaterThan(100)
  await page.locator('.message img[alt="已发送"]').waitFor()

  await page.getByRole('button', { name: '群信息' }).click()
  await page.getByRole('button', { name: 'Media & Files' }).click()
  await expect.poll(widthOf('.group-media-cell img'), PATIENCE).toBeGreaterThan(100)
  await page.getByRole('button', { name: 'Photo' }).click()
  await expect.poll(widthOf('.viewer-canvas img'), PATIENCE).toBe(900)
  await page.keyboard.press('Escape')
  await page.locator('.media-viewer').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Photo' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Go to message' }).click()
  await page.locator('.focus-band').waitFor({ state: 'attached' })
})
