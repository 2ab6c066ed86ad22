import sharp from 'sharp'
import { expect, it } from 'vitest'
import { avatarPreviewPng, photoPreview, photoSize, smallJpeg, tilePicture } from './index.ts'

const plain = (width: number, height: number, alpha = 1) =>
  sharp({ create: { width, height, channels: 4, background: { r: 0, g: 0, b: 0, alpha } } })

it('makes a small upright JPEG, white where the picture was transparent', async () => {
  const photo = await plain(300, 200).jpeg().withMetadata({ orientation: 6 }).toBuffer()
  expect(await photoSize(photo)).toEqual({ width: 200, height: 300 })
  const upright = await sharp(await smallJpeg(photo, 150, 65)).metadata()
  expect(upright).toMatchObject({ format: 'jpeg', width: 100, height: 150 })

  const glass = await smallJpeg(await plain(9, 9, 0).webp().toBuffer(), 200, 65)
  const { channels } = await sharp(glass).stats()
  expect(channels.map(({ min }) => min)).toEqual([255, 255, 255])
})

it('refuses by the header what would fill the memory, and what is no photo', async () => {
  const bomb = await plain(9000, 9000).png().toBuffer()
  const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
  const gif = await plain(9, 9).gif().toBuffer()
  for (const bytes of [bomb, drawing, gif, gif.subarray(0, 2)]) {
    await expect(photoSize(bytes)).rejects.toThrow('ERR_PREVIEW_FAILED')
  }
})

it('draws a photo of 72 megapixels small, unless it has to unfold it whole for that', async () => {
  const photo = await plain(9000, 8000).jpeg().toBuffer()
  expect(await photoSize(photo)).toEqual({ width: 9000, height: 8000 })
  expect(await sharp(await tilePicture(photo)).metadata()).toMatchObject({ width: 520 })

  const progressive = await plain(9, 9).jpeg({ progressive: true }).toBuffer()
  progressive.writeUInt32BE(8000 * 2 ** 16 + 9000, progressive.indexOf('ffc2', 'hex') + 5)
  const scan = photo.indexOf('ffda', 'hex')
  const firstColour = Buffer.from('ffda0008010100003f00', 'hex')
  const colourByColour = Buffer.concat([photo.subarray(0, scan), firstColour, photo.subarray(scan)])
  for (const unfolded of [progressive, colourByColour]) {
    await expect(photoSize(unfolded)).rejects.toThrow('ERR_PREVIEW_FAILED')
  }

  // No page can show it whole, and no earlier version shows it as somebody's avatar.
  await expect(photoPreview(photo)).rejects.toThrow('ERR_PREVIEW_FAILED')
  await expect(avatarPreviewPng(photo, undefined)).rejects.toThrow('pixel limit')
})
