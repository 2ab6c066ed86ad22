import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createImagePickers } from './image-pickers.ts'

const MIB = 1024 * 1024

function pickersFor(make: (path: string) => void) {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-picture-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'picture.png')
  make(path)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => void vi.restoreAllMocks())
  const pickers = createImagePickers({
    dialogs: { open: async () => [path] },
    openPage: () => ({ id: 7, destroyed: false }),
  })
  return pickers
}

const png = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'red' } })
    .png()
    .toBuffer()

it.each<[string, (path: string) => void, string, string]>([
  [
    'a pipe that nobody feeds',
    (path) => void execFileSync('mkfifo', [path]),
    'ERR_AVATAR_IMAGE',
    'ERR_AVATAR_IMAGE',
  ],
  ['an empty file', (path) => writeFileSync(path, ''), 'ERR_AVATAR_IMAGE', 'ERR_AVATAR_IMAGE'],
  [
    'more than 25 MiB',
    (path) => {
      writeFileSync(path, '')
      truncateSync(path, 25 * MIB + 1)
    },
    'ERR_AVATAR_TOO_LARGE',
    'ERR_FILE_SIZE',
  ],
])('refuses %s', async (_, make, original, square) => {
  const pickers = pickersFor(make)
  await expect(pickers.pickOriginal(7)).rejects.toThrow(original)
  await expect(pickers.pickSquare(7)).rejects.toThrow(square)
})

it('takes a file as it is for the own picture, unless it has too many pixels to be shown', async () => {
  const bytes = await png(400, 200)
  const pickers = pickersFor((path) => writeFileSync(path, bytes))
  expect((await pickers.pickOriginal(7))?.bytes).toEqual(new Uint8Array(bytes))
  await expect(pickers.pickOriginal(8)).rejects.toThrow('ERR_STALE_SESSION')

  const large = await png(8001, 8000)
  const refusing = pickersFor((path) => writeFileSync(path, large))
  await expect(refusing.pickOriginal(7)).rejects.toThrow('ERR_AVATAR_IMAGE')
})

it('takes no other kind of picture for a group, whatever its name is', async () => {
  const pickers = pickersFor((path) => writeFileSync(path, 'GIF89a'))
  await expect(pickers.pickSquare(7)).rejects.toThrow('ERR_AVATAR_IMAGE')
})
