import { crc32, deflateSync } from 'node:zlib'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import {
  avatarForPage,
  avatarPreviewPng,
  measureAvatar,
  photoPreview,
  photoSize,
  smallJpeg,
  squareAvatarPng,
  tilePicture,
} from './index.ts'
import { drawing, endlessDrawing } from './testing/drawings.ts'

const plain = (width: number, height: number, alpha = 1) =>
  sharp({ create: { width, height, channels: 4, background: { r: 255, g: 0, b: 0, alpha } } })

async function sizeOf(bytes: Uint8Array) {
  const { format, width, height } = await sharp(bytes).metadata()
  return [format, width, height]
}

it.each([
  [1000, 500, 320, 160],
  [100, 50, 100, 50],
  [1000, 1, 320, 1],
])('makes a small PNG of a picture: %d × %d', async (width, height, ...small) => {
  const bytes = await plain(width, height).jpeg().toBuffer()
  expect(await measureAvatar(bytes)).toEqual({ width, height })
  expect(await sizeOf(await avatarPreviewPng(bytes))).toEqual(['png', ...small])
})

it('gives the page a picture upright, and no larger than it shows it', async () => {
  const photo = await plain(300, 200).jpeg().withMetadata({ orientation: 6 }).toBuffer()
  expect(await sizeOf((await avatarForPage(photo)).body)).toEqual(['png', 200, 300])
  const large = await plain(1024, 10).png().toBuffer()
  expect(await sizeOf((await avatarForPage(large)).body)).toEqual(['png', 512, 5])
  // However small a drawing says it is, and by whatever measure.
  for (const size of ['viewBox="0 0 24 12"', 'width="2" height="1"', 'width="2mm" height="1mm"']) {
    const drawn = await avatarForPage(drawing('<rect width="9" height="9"/>', size))
    const [, width] = await sizeOf(drawn.body)
    expect(width, size).toBeGreaterThan(450)
  }
})

it('lets a picture move, unless that would be a burden or its end is missing', async () => {
  async function moving(side: number, ...delay: number[]) {
    const frames = delay.map((_, at) => plain(side, side).negate(at % 2 === 0 && { alpha: false }))
    const inputs = await Promise.all(frames.map((frame) => frame.png().toBuffer()))
    return sharp(inputs, { join: { animated: true } })
      .webp({ delay })
      .toBuffer()
  }
  /** Whether it moves as an avatar, and as a photo in a chat. */
  const moves = async (file: Buffer) => [
    (await avatarForPage(file)).type === 'image/webp',
    file.equals(await tilePicture(file)),
  ]
  const calm = await moving(250, 70, 70)
  expect(await moves(calm)).toEqual([true, true])
  expect(await moves(await moving(250, 20, 20))).toEqual([false, true])
  expect(await moves(await moving(250, 11, 60_000))).toEqual([false, false])
  expect(await moves(await moving(2000, 60_000, 60_000))).toEqual([false, false])
  await expect(measureAvatar(calm.subarray(0, -20))).rejects.toThrow('ERR_AVATAR_IMAGE')
})

it('cuts the middle out of a picture, as its camera was held', async () => {
  const band = { create: { width: 300, height: 40, channels: 3, background: 'blue' } } as const
  const banded = plain(300, 200).composite([{ input: band, gravity: 'north' }])
  async function coloursOf(bytes: Uint8Array) {
    const square = sharp(await squareAvatarPng(bytes)).removeAlpha()
    const { data, info } = await square.raw().toBuffer({ resolveWithObject: true })
    const isBlue = (x: number, y: number) => (data[(y * info.width + x) * 3 + 2] ?? 0) > 128
    return [info.width, info.height, isBlue(100, 10), isBlue(190, 100)]
  }
  expect(await coloursOf(await banded.png().toBuffer())).toEqual([200, 200, true, false])
  const turned = await banded.jpeg().withMetadata({ orientation: 6 }).toBuffer()
  expect(await coloursOf(turned)).toEqual([200, 200, false, true])
})

it('makes a small upright JPEG, white where the picture was transparent', async () => {
  const photo = await plain(300, 200).jpeg().withMetadata({ orientation: 6 }).toBuffer()
  expect(await photoSize(photo)).toEqual({ width: 200, height: 300 })
  expect(await sizeOf(await smallJpeg(photo, 150, 65))).toEqual(['jpeg', 100, 150])

  const glass = await smallJpeg(await plain(9, 9, 0).webp().toBuffer(), 200, 65)
  const { channels } = await sharp(glass).stats()
  expect(channels.map(({ min }) => min)).toEqual([255, 255, 255])
})

it('refuses what is damaged or has too many pixels, and as a photo what is none', async () => {
  const photo = await plain(300, 200).jpeg().toBuffer()
  const bomb = await plain(9000, 9000).png().toBuffer()
  const gif = await plain(9, 9).gif().toBuffer()
  const tiff = await plain(9, 9).tiff().toBuffer()
  for (const bytes of [photo.subarray(0, 400), bomb, gif.subarray(0, 2), tiff]) {
    await expect(measureAvatar(bytes)).rejects.toThrow('ERR_AVATAR_IMAGE')
  }
  for (const bytes of [bomb, gif, drawing('')]) {
    await expect(photoSize(bytes)).rejects.toThrow('ERR_PREVIEW_FAILED')
  }
})

it('draws a photo of 72 megapixels small, which no page can show whole', async () => {
  const photo = await plain(9000, 8000).jpeg().toBuffer()
  expect(await photoSize(photo)).toEqual({ width: 9000, height: 8000 })
  expect(await sizeOf(await tilePicture(photo))).toEqual(['jpeg', 520, 462])
  await expect(photoPreview(photo)).rejects.toThrow('ERR_PREVIEW_FAILED')
  await expect(avatarPreviewPng(photo)).rejects.toThrow('ERR_AVATAR_IMAGE')
})

const chunk = (type: string, data: Uint8Array) => {
  const body = Buffer.concat([Buffer.from(type), data])
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  sum.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, sum])
}

/** Sixty million rows of a pixel each, in half a megabyte. */
function endlessPhoto(): Buffer {
  const rows = 60_000_000
  const header = Buffer.from('00000001000000000800000001', 'hex')
  header.writeUInt32BE(rows, 4)
  const parts = [chunk('IHDR', header), chunk('IDAT', deflateSync(Buffer.alloc(2 * rows)))]
  const start = Buffer.from('89504e470d0a1a0a', 'hex')
  return Buffer.concat([start, ...parts, chunk('IEND', Buffer.alloc(0))])
}

it.each([
  ['a drawing', endlessDrawing],
  ['a photo', endlessPhoto],
])(
  'lets no small file keep others waiting, and leaves it alone then: %s',
  async (_, make) => {
    const [endless, photo] = [make(), await plain(300, 200).jpeg().toBuffer()]
    async function order(): Promise<string[]> {
      const ended: string[] = []
      const refused = expect(measureAvatar(endless)).rejects.toThrow('ERR_AVATAR_')
      await Promise.all([
        refused.then(() => ended.push('endless')),
        measureAvatar(photo).then(() => ended.push('photo')),
      ])
      return ended
    }
    expect(await order()).toEqual(['photo', 'endless'])
    expect(await order()).toEqual(['endless', 'photo'])
  },
  60_000,
)
