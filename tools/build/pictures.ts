import { createHash, randomUUID } from 'node:crypto'
import { existsSync, globSync, mkdirSync, readFileSync } from 'node:fs'
import { copyFile, cp, readdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import sharp from 'sharp'
import { assetFiles, assets } from '../../packages/ui-shared/src/assets/index.ts'
import { FLUENT_EMOJI_IMAGES, FLUENT_EMOJIS } from '../../packages/ui-shared/src/emoji/index.ts'
import { drawIcons } from './icons.ts'

const root = resolve(import.meta.dirname, '../..')
const modules = join(root, 'node_modules')
const drawings = join(root, 'packages/ui-shared/src/assets')

/** Painting takes a second, and every test that opens a window builds the pages. */
const cache = join(root, '.dev/pictures')
const KEPT_FOR_MS = 24 * 60 * 60 * 1000

const PACKAGES = ['emoji-datasource-google', 'lucide-static', 'sharp', 'simple-icons']

/** The emoji's package names the licence of its pictures without bringing the text. */
const LICENCES: readonly [from: string, to: string][] = [
  ['lucide-static/LICENSE', 'licences/lucide.txt'],
  ['simple-icons/LICENSE.md', 'licences/simple-icons.txt'],
  ['sharp/LICENSE', 'licences/noto-emoji.txt'],
]

/** The package names its pictures by their code points. */
const emojiPicture = (emoji: string): string => {
  const points = Array.from(emoji, (point) => point.codePointAt(0)?.toString(16).padStart(4, '0'))
  return `emoji-datasource-google/img/google/64/${points.join('-')}.png`
}

/** What shows as PNG may be drawn as SVG. */
const drawingOf = (file: string): string | undefined =>
  [file, file.replace(/\.png$/, '.svg')]
    .map((name) => join(drawings, name))
    .find((path) => existsSync(path))

/** From this width on, a picture is recorded larger than pages draw it. */
const LARGE = 700

/** Small pictures get the pixels of the densest screens. */
async function paint(drawing: string, to: string, width: number, height: number): Promise<void> {
  const times = width < LARGE ? 3 : 1
  const { width: drawn } = await sharp(drawing).metadata()
  await sharp(drawing, { density: (72 * times * width) / drawn })
    .resize(times * width, times * height, { fit: 'fill' })
    .png()
    .toFile(to)
}

async function makePictures(folder: string): Promise<void> {
  const icons = drawIcons()
  const taken = [
    ...LICENCES,
    ...FLUENT_EMOJIS.map(
      (emoji, index) =>
        [emojiPicture(emoji), `emoji-assets/${FLUENT_EMOJI_IMAGES[index]}`] as const,
    ),
  ]
  const files = [...assetFiles, ...taken.map(([, to]) => to)]
  for (const file of files) mkdirSync(join(folder, dirname(file)), { recursive: true })

  await Promise.all([
    ...taken.map(([from, to]) => copyFile(join(modules, from), join(folder, to))),
    ...assets.map(async ({ path: file, width, height }) => {
      const to = join(folder, file)
      const icon = icons.get(file)
      const drawing = drawingOf(file)
      if (icon) await writeFile(to, icon)
      else if (drawing?.endsWith('.svg') && file.endsWith('.png'))
        await paint(drawing, to, width, height)
      else if (drawing) await copyFile(drawing, to)
      else throw new Error(`Nobody has drawn ${file}`)
    }),
  ])
}

/** Changes with everything that the pictures are made from. */
function state(): string {
  const sources = [
    'packages/ui-shared/src/{assets,emoji,theme}/**/*.*',
    'tools/build/{icons,pictures}.ts',
    `node_modules/{${PACKAGES}}/package.json`,
  ]
  const hash = createHash('sha256')
  for (const file of globSync(sources, { cwd: root }).sort()) {
    hash.update(file).update(readFileSync(join(root, file)))
  }
  return hash.digest('hex').slice(0, 16)
}

async function dropOldPictures(): Promise<void> {
  const names = await readdir(cache)
  const isOld = async (name: string) =>
    Date.now() - (await stat(join(cache, name))).mtimeMs > KEPT_FOR_MS
  for (const name of names) {
    if (await isOld(name)) await rm(join(cache, name), { recursive: true, force: true })
  }
}

/** Every picture of the pages, and the licences of those that others drew. */
export async function copyPictures(folder: string): Promise<void> {
  const made = join(cache, state())
  if (!existsSync(made)) {
    const draft = join(cache, `draft-${randomUUID()}`)
    await makePictures(draft)
    // Where another build was faster, its pictures are the same.
    await rename(draft, made).catch(() => rm(draft, { recursive: true }))
    await dropOldPictures()
  }
  await cp(made, folder, { recursive: true })
}
