import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { dropOnChat, recordFilm } from './dropping.ts'
import { PATIENCE } from './screen.ts'
import { aliceAndBob } from './two-people.ts'

it('takes a picture, a film and a document to the other window', { timeout: 300_000 }, async () => {
  const { alice, bob } = await aliceAndBob(onTestFinished)
  await Promise.all([alice.openChat(), bob.openChat()])

  // Pasted words still go where the caret is.
  await alice.composer.fill('ha')
  await alice.composer.press('Control+A')
  await alice.composer.press('Control+C')
  await alice.composer.press('End')
  await alice.composer.press('Control+V')
  await expect.poll(() => alice.composer.inputValue(), PATIENCE).toBe('haha')

  const path = (name: string) => join(alice.desk.desktop.home, name)
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: 'red' } })
  writeFileSync(path('photo.jpg'), await photo.jpeg().toBuffer())
  writeFileSync(path('film.mp4'), await recordFilm(alice.page))
  writeFileSync(path('notes.txt'), 'notes')
  await dropOnChat(alice.page, path('photo.jpg'), path('film.mp4'), path('notes.txt'))
  await alice.page.getByRole('textbox', { name: '添加说明' }).fill('The beach')
  await alice.page.getByRole('dialog').getByRole('button', { name: '发送' }).click()

  for (const { page } of [alice, bob]) {
    const messages = page.locator('.message')
    await messages.getByText('The beach').waitFor()
    await messages.locator('.file-name[title="notes.txt"]').waitFor()
    for (const tile of ['image', 'video']) {
      const picture = messages.locator(`[data-kind="${tile}"] .media-tile > img`)
      const width = () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)
      await expect.poll(width, PATIENCE).toBeGreaterThan(100)
    }
  }

  // Who can't see it hears what has come.
  const heard = bob.page.locator('.messages-arrival').getByText('notes.txt')
  await heard.waitFor({ state: 'attached' })

  const { page } = bob
  await page.getByRole('button', { name: '下载 · image.jpg' }).click()
  await page.getByRole('button', { name: 'image.jpg', exact: true }).click()
  const shown = page.locator('.viewer-canvas img')
  const width = () => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(width, PATIENCE).toBe(900)

  await page.keyboard.press('ArrowRight')
  await page.locator('.viewer-thumbnail').click()
  const film = page.locator('.viewer-frame video')
  const position = () => film.evaluate((video: HTMLVideoElement) => video.currentTime)
  await expect.poll(position, PATIENCE).toBeGreaterThan(0.1)
  await page.keyboard.press('Escape')
  await page.locator('.media-viewer').waitFor({ state: 'detached' })
})
