import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { assetFiles } from '../../packages/ui-shared/src/assets/index.ts'
import { emojiImage, FLUENT_EMOJIS } from '../../packages/ui-shared/src/emoji/index.ts'
import { copyPictures, missingPictures } from './pictures.ts'

it('gives every emoji its picture, and every other listed one that is drawn', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-pictures-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  await copyPictures(folder)

  const pictures = FLUENT_EMOJIS.map((emoji) => readFileSync(join(folder, emojiImage(emoji) ?? '')))
  expect(pictures.length).toBe(200)
  expect(new Set(pictures.map((picture) => picture.toString('latin1'))).size).toBe(200)
  expect(await sharp(pictures[57]).metadata()).toMatchObject({ format: 'png', width: 64 })

  const there = ['shell-assets', 'login-assets'].flatMap((name) =>
    readdirSync(join(folder, name)).map((file) => `${name}/${file}`),
  )
  expect([...there, ...missingPictures()].sort()).toEqual([...assetFiles].sort())
})

it('takes a heart without its variation selector for another emoji', () => {
  expect(['\u2764\ufe0f', '\u2764'].map(emojiImage)).toEqual(['./emoji-assets/058.png', undefined])
})
