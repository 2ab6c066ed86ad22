import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { drop, recordFilm } from './dropping.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

/** The width that a picture or film turns out to have. */
const load = (page: Page, kind: 'img' | 'video', url: string) =>
  page.evaluate(
    ([kind, url]) =>
      new Promise((resolve) => {
        const element = document.createElement(kind)
        element.onerror = () => resolve('refused')
        element.onload = () => resolve((element as HTMLImageElement).naturalWidth)
        element.onloadeddata = () => resolve((element as HTMLVideoElement).videoWidth)
        element.src = url
      }),
    [kind, url] as const,
  )

it('shows what was dropped, to the page that it was dropped on', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const { page, desk } = await seat(net, onTestFinished)
  const path = (name: string) => join(desk.desktop.home, name)
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: 'red' } })
  writeFileSync(path('photo.jpg'), await photo.jpeg().toBuffer())
  writeFileSync(path('film.mp4'), await recordFilm(page))
  mkdirSync(path('folder'))

  const picked = await drop(page, path('film.mp4'), path('folder'), path('photo.jpg'))
  if (picked.kind !== 'selection') throw new Error(picked.kind)
  const { items, rejected } = picked.selection
  expect(items).toMatchObject([
    { name: 'film.mp4', mime: 'video/mp4', width: 640, height: 360, sendAs: 'video' },
    { name: 'photo.jpg', width: 900, height: 600, sendAs: 'image' },
  ])
  expect(items[0]?.durationMs).toBeGreaterThan(100)
  expect(rejected).toEqual([{ name: 'folder', code: 'ERR_FILE_UNAVAILABLE' }])
  expect(JSON.stringify(picked)).not.toContain(desk.desktop.home)

  const [film = '', thumbnail = ''] = items.map(({ displayUrl }) => displayUrl)
  expect(await load(page, 'img', thumbnail)).toBe(320)
  expect(await load(page, 'video', film)).toBe(640)

  // As any other document would, this one loses what it was given.
  await page.evaluate(() => {
    location.hash = 'moved'
  })
  await expect.poll(() => load(page, 'video', film), PATIENCE).toBe('refused')
}, 180_000)
