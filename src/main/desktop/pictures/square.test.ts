import { chromium } from 'playwright-core'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import type { DecoderPage } from './index.ts'
import { squareAvatarPng } from './index.ts'

/** A real page, which runs functions as the shell's hidden one does: from their text. */
async function openDecoder(): Promise<DecoderPage> {
  const browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    args: ['--no-sandbox'],
  })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  const run: DecoderPage['runHidden'] = (run, ...args) =>
    page.evaluate(`(${run})(...${JSON.stringify(args)})`) as Promise<never>
  return { destroyed: false, runBriefly: run, runHidden: run }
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
  const page = await openDecoder()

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
