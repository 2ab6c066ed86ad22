import { crc32, deflateSync } from 'node:zlib'
import sharp from 'sharp'
import { expect, it, vi } from 'vitest'
import { avatarForPage, avatarPreviewPng, measureAvatar, squareAvatarPng } from './index.ts'

const plain = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'red' } })

async function sizeOf(bytes: Uint8Array) {
  const { format, width, height } = await sharp(bytes).metadata()
  return [format, width, height]
}

it.each([
  [1000, 500, 320, 160],
  [100, 50, 100, 50],
  [1000, 1, 320, 1],
])('makes a small PNG of a picture without any page: %d × %d', async (width, height, ...small) => {
  const bytes = await plain(width, height).jpeg().toBuffer()
  expect(await measureAvatar(bytes, undefined)).toMatchObject({ width, height })
  expect(await sizeOf(await avatarPreviewPng(bytes, undefined))).toEqual(['png', ...small])
})

it('gives the page a picture upright and whole, unless it is too large for that', async () => {
  const photo = await plain(300, 200).jpeg().withMetadata({ orientation: 6 }).toBuffer()
  expect(await sizeOf((await avatarForPage(photo, undefined)).body)).toEqual(['png', 200, 300])
  const large = await plain(2049, 10).png().toBuffer()
  expect(await sizeOf((await avatarForPage(large, undefined)).body)).toEqual(['png', 320, 2])
})

it('opens nothing that is damaged or would fill the memory, and nothing strange by itself', async () => {
  const photo = await plain(300, 200).jpeg().toBuffer()
  const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
  const refused = [photo.subarray(0, 400), await plain(9000, 9000).png().toBuffer(), drawing]
  for (const bytes of refused) await expect(measureAvatar(bytes, undefined)).rejects.toThrow()
})

/** A photo that draws its last pass over and over, with these bytes in front. */
async function repeating(times: number, front = ''): Promise<Buffer> {
  const photo = await plain(300, 200).jpeg({ progressive: true }).toBuffer()
  const lastPass = photo.subarray(photo.lastIndexOf(Buffer.from([0xff, 0xda])), -2)
  const more = [Buffer.from(front, 'hex'), ...Array(times).fill(lastPass)]
  return Buffer.concat([photo.subarray(0, -2), ...more, photo.subarray(-2)])
}

it('opens no picture that would keep it busy for minutes, and any that has something behind it', async () => {
  // What looks like the length of a marker that has none would hide all that follows.
  for (const front of ['', 'ff01ffff', 'ff02ffff']) {
    const slow = measureAvatar(await repeating(200, front), undefined)
    await expect(slow).rejects.toThrow('ERR_AVATAR_IMAGE')
  }
  const photo = await repeating(0)
  const segments = Buffer.from('ffed0002'.repeat(20_000), 'hex')
  const long = Buffer.concat([photo.subarray(0, 2), segments, photo.subarray(2)])
  await expect(measureAvatar(long, undefined)).rejects.toThrow('ERR_AVATAR_IMAGE')
  const film = Buffer.from('ffda0002'.repeat(1000), 'hex')
  const size = { width: 300, height: 200 }
  expect(await measureAvatar(Buffer.concat([photo, film]), undefined)).toMatchObject(size)
})

it('leaves the texts in a picture packed, which would fill the memory', async () => {
  const packed = deflateSync(Buffer.alloc(7_900_000, 'a'))
  const chunk = (type: string, head: string) => {
    const body = Buffer.concat([Buffer.from(type + head, 'latin1'), packed])
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)]
    length.writeUInt32BE(body.length - 4)
    sum.writeUInt32BE(crc32(body))
    return Buffer.concat([length, body, sum])
  }
  const texts = [chunk('zTXt', 'a\0\0'), chunk('iTXt', 'a\0\x01\0\0\0')]
  const photo = await plain(300, 200).png().toBuffer()
  const many = Array<Buffer[]>(50).fill(texts).flat()
  const full = Buffer.concat([photo.subarray(0, 33), ...many, photo.subarray(33)])

  const most = () => process.resourceUsage().maxRSS / 1024
  const before = most()
  expect(await measureAvatar(full, undefined)).toMatchObject({ width: 300, height: 200 })
  expect(most() - before).toBeLessThan(500)
})

it('opens no picture that moves without end', async () => {
  const page = { destroyed: false, runHidden: async () => ({ width: 1, height: 1 }) } as never
  const moving = (frames: number) => {
    const picture = Buffer.from(`RIFF\0\0\0\0WEBP${'ANMF\0\0\0\0'.repeat(frames)}`, 'latin1')
    picture.writeUInt32LE(picture.length - 8, 4)
    return picture
  }
  const padded = Buffer.concat([moving(5000), Buffer.alloc(200_000)])
  for (const picture of [moving(5000), padded]) {
    expect(await measureAvatar(picture, page)).toEqual({ width: 1, height: 1 })
  }
  for (const open of [measureAvatar, avatarForPage, squareAvatarPng]) {
    await expect(open(moving(20_000), page)).rejects.toThrow('ERR_AVATAR_IMAGE')
  }
})

const comments = '<!---->'.repeat(500)

it.each([
  ['<svg/>', 'image/svg+xml'],
  [`<?xml version="1.0"?>\n<!-- <b> --> <!-- c -->\n<SVG >`, 'image/svg+xml'],
  [`${comments}<svg>`, 'image/svg+xml'],
  [`${comments}<b>`, ''],
  ['<!DOCTYPE svg><svg>', ''],
  ['<svgs>', ''],
])(
  'says of a drawing that it is one, and leaves the rest to the page: %.20s',
  async (text, type) => {
    const run = vi.fn(async () => ({ width: 1, height: 1 }))
    const page = { destroyed: false, runBriefly: run, runHidden: run } as never
    await measureAvatar(Buffer.from(text), page)
    expect(run.mock.lastCall).toContain(type)
  },
)

it('leaves a drawing alone that has ended its page twice, and no other', async () => {
  const ended = Object.assign(new Error('its page has gone'), { code: 'ERR_SHELL_ENGINE' })
  const runBriefly = vi.fn(async (_: unknown, base64: string) => {
    if (atob(base64).includes('endless')) throw ended
    return { width: 1, height: 1 }
  })
  const page = { destroyed: false, runBriefly } as never
  for (const code of ['ERR_SHELL_ENGINE', 'ERR_SHELL_ENGINE', 'ERR_AVATAR_IMAGE']) {
    const endless = measureAvatar(Buffer.from('<svg id="endless"/>'), page)
    await expect(endless).rejects.toMatchObject({ code })
    expect(await measureAvatar(Buffer.from('<svg/>'), page)).toEqual({ width: 1, height: 1 })
  }
})
