import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { emojiImage, FLUENT_EMOJIS } from '../../packages/ui-shared/src/emoji/index.ts'
import { rendererFiles } from '../../src/main/desktop/security/index.ts'
import { copyPictures } from './pictures.ts'

const FOLDERS = ['emoji-assets', 'shell-assets', 'login-assets']

it('gives every emoji its picture, and the window every picture that it may load', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-pictures-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  await copyPictures(folder)

  const pictures = FLUENT_EMOJIS.map((emoji) => readFileSync(join(folder, emojiImage(emoji) ?? '')))
  expect(pictures.length).toBe(200)
  expect(new Set(pictures.map((picture) => picture.toString('latin1'))).size).toBe(200)
  expect(await sharp(pictures[57]).metadata()).toMatchObject({ format: 'png', width: 64 })

  // Recorded at four times its size on the page, and at that size.
  const size = async (file: string) => {
    const { width, height } = await sharp(join(folder, file)).metadata()
    return [width, height]
  }
  expect(await size('login-assets/state-logging-in.png')).toEqual([916, 916])
  expect(await size('shell-assets/group-creating.png')).toEqual([687, 687])

  const made = FOLDERS.flatMap((name) =>
    readdirSync(join(folder, name)).map((file) => `${name}/${file}`),
  )
  const allowed = rendererFiles('/')
    .map((url) => url.replace('file:///', ''))
    .filter((file) => FOLDERS.includes(dirname(file)))
  expect(made.sort()).toEqual(allowed.sort())
})

it('takes a heart without its variation selector for another emoji', () => {
  expect(['\u2764\ufe0f', '\u2764'].map(emojiImage)).toEqual(['./emoji-assets/058.png', undefined])
})
