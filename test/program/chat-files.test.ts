import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import type { DesktopGlobals } from '../../src/bridge/index.ts'
import type { FilePick } from '../../src/bridge/media/index.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

/** The engine records it: half a second of a picture that changes its colour. */
const recordFilm = async (page: Page): Promise<Buffer> => {
  const film = await page.evaluate(async () => {
    const canvas = document.createElement('canvas')
    canvas.width = 640
    canvas.height = 360
    const context = canvas.getContext('2d')
    const draw = () => {
      if (context) context.fillStyle = `hsl(${performance.now() % 360} 90% 50%)`
      context?.fillRect(0, 0, 640, 360)
    }
    draw()
    const drawing = setInterval(draw, 40)
    const mimeType = 'video/mp4;codecs=avc1.42001f'
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType })
    const recorded = new Promise<Blob>((resolve) => {
      recorder.ondataavailable = ({ data }) => resolve(data)
    })
    recorder.start()
    await new Promise((resolve) => setTimeout(resolve, 500))
    recorder.stop()
    clearInterval(drawing)
    const bytes = new Uint8Array(await (await recorded).arrayBuffer())
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
  })
  return Buffer.from(film, 'base64')
}

/** Drops the files onto the page, as from the file manager. */
async function drop(page: Page, ...files: string[]): Promise<FilePick> {
  const dropped = page.evaluate(async () => {
    const { desktopApp, desktopChatFiles } = globalThis as unknown as DesktopGlobals
    document.body.dataset.desktopFileDrop = 'enabled'
    document.addEventListener('dragover', (event) => event.preventDefault())
    const told = await new Promise<Parameters<Parameters<typeof desktopChatFiles.onDrop>[0]>[0]>(
      (resolve) => {
        desktopChatFiles.onDrop(resolve)
        // What a script makes up is no drop of the user's.
        const dataTransfer = new DataTransfer()
        dataTransfer.items.add(new File(['x'], 'made'))
        document.body.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }))
      },
    )
    if (!told.ok) throw new Error(told.error.code)
    const { account, generation } = (await desktopApp.connect()).session
    const session = { account: account ?? '', generation }
    const picked = await desktopChatFiles.drop({ session, ticket: told.value.ticket })
    if (!picked.ok) throw new Error(picked.error.code)
    return picked.value
  })
  const session = await page.context().newCDPSession(page)
  await page.waitForSelector('[data-desktop-file-drop="enabled"]')
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files, dragOperationsMask: 1 }
    await session.send('Input.dispatchDragEvent', { type, x: 20, y: 20, data })
  }
  return dropped
}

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
