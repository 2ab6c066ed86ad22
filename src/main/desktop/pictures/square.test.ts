import { chromium } from 'playwright-core'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import type { DecoderPage } from './index.ts'
import { avatarForPage, squareAvatarPng } from './index.ts'

/** A real page, which runs functions as the shell's hidden one does: from their text. */
async function openDecoder(...switches: string[]) {
  const browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    args: ['--no-sandbox', ...switches],
  })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  const run: DecoderPage['runHidden'] = (run, ...args) =>
    page.evaluate(`(${run})(...${JSON.stringify(args)})`) as Promise<never>
  const decoder: DecoderPage = { destroyed: false, runBriefly: run, runHidden: run }
  return { browser, decoder }
}

/** Blue, 300 × 200, with a red band at its top. */
const banded = () =>
  sharp({ create: { width: 300, height: 200, channels: 3, background: 'blue' } }).composite([
    {
      input: { create: { width: 300, height: 40, channels: 3, background: 'red' } },
      gravity: 'north',
    },
  ])

it('cuts the middle out of a picture, as its camera was held', { timeout: 60_000 }, async () => {
  const { decoder: page } = await openDecoder()

  async function coloursOf(bytes: Uint8Array) {
    const square = sharp(await squareAvatarPng(bytes, page)).removeAlpha()
    const { data, info } = await square.raw().toBuffer({ resolveWithObject: true })
    const isRed = (x: number, y: number) => (data[(y * info.width + x) * 3] ?? 0) > 128
    return [info.width, info.height, isRed(100, 10), isRed(190, 100)]
  }
  expect(await coloursOf(await banded().png().toBuffer())).toEqual([200, 200, true, false])
  const turned = await banded().jpeg().withMetadata({ orientation: 6 }).toBuffer()
  expect(await coloursOf(turned)).toEqual([200, 200, false, true])
})

it('draws in the page, which can be ended, and not in the process that draws all windows', async () => {
  const { browser, decoder } = await openDecoder(
    '--use-angle=swiftshader', // a graphics card in software
    '--enable-unsafe-swiftshader',
    '--ignore-gpu-blocklist',
    '--enable-gpu-rasterization',
  )
  const engine = await browser.newBrowserCDPSession()
  const busyFor = async () => {
    const { processInfo } = await engine.send('SystemInfo.getProcessInfo')
    return processInfo.find(({ type }) => type === 'GPU')?.cpuTime ?? Number.NaN
  }
  const line = '<path d="M0 0C9000 9 0 9000 7000 7000" stroke="red" stroke-dasharray="3 2"/>'
  const drawing = (lines: number) =>
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="7900" height="7900">${line.repeat(lines)}</svg>`,
    )

  await avatarForPage(drawing(1), decoder)
  const before = await busyFor()
  await avatarForPage(drawing(20), decoder)
  expect((await busyFor()) - before).toBeLessThan(1)
}, 60_000)
