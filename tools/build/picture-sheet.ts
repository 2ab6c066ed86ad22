// Shows the pages' pictures side by side, as the page's engine draws them:
// `node tools/build/picture-sheet.ts FOLDER` writes a sheet of each kind there.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium } from 'playwright-core'
import { BUILTIN_AVATARS } from '../../packages/ui-shared/src/assets/avatars/index.ts'
import { assets } from '../../packages/ui-shared/src/assets/index.ts'
import { emojiImage, FLUENT_EMOJIS } from '../../packages/ui-shared/src/emoji/index.ts'
import { copyPictures } from './pictures.ts'

const STYLE = `
  body { font: 10px system-ui; margin: 8px; display: flex; flex-wrap: wrap; gap: 4px }
  figure { margin: 0; padding: 6px; background: #fff; outline: 1px solid #EDEEF3; text-align: center }
  figure.dark { background: #5A6472; color: #fff }
  img { vertical-align: middle; margin: 2px }
`

const WHITE = /^(viewer|media)|^settings(Polygon|Bnb)$/

const [icons, illustrations] = [true, false].map((isIcon) =>
  assets.filter(({ width }) => width <= 64 === isIcon),
) as [typeof assets, typeof assets]

const iconFigures = icons.map(({ name, path, width, height }) => {
  const image = (times: number) =>
    `<img src="${path}" width="${width * times}" height="${height * times}" alt="">`
  return `<figure class="${WHITE.test(name) ? 'dark' : ''}">${image(1)}${image(3)}<br>${name}</figure>`
})

/** As large as an empty screen shows them, or a banner. */
const illustrationFigures = illustrations.map(({ name, path, width, height }) => {
  const shown = width > 2 * height ? 640 : Math.min(width, 260)
  return `<figure><img src="${path}" width="${shown}" alt=""><br>${name}</figure>`
})

/** In the picker, and in a list. */
const avatarFigures = BUILTIN_AVATARS.map(({ id, xml }) => {
  const src = `data:image/svg+xml,${encodeURIComponent(xml)}`
  return `<figure><img src="${src}" width="164" alt=""><img src="${src}" width="36" style="border-radius: 50%" alt=""><br>${id}</figure>`
})

const emojiFigures = FLUENT_EMOJIS.map(
  (emoji) =>
    `<figure><img src="${emojiImage(emoji)}" width="22" alt=""><span style="font-size: 20px">${emoji}</span></figure>`,
)

const [, , target = '.'] = process.argv
const folder = mkdtempSync(join(tmpdir(), 'quorl-sheet-'))
await copyPictures(folder)
const browser = await chromium.launch({
  executablePath: '/usr/bin/chromium',
  args: ['--no-sandbox'],
})
const page = await browser.newPage({ viewport: { width: 1500, height: 900 } })
const sheets = {
  icons: iconFigures,
  illustrations: illustrationFigures,
  avatars: avatarFigures,
  emoji: emojiFigures,
}
for (const [name, figures] of Object.entries(sheets)) {
  const sheet = join(folder, `${name}.html`)
  writeFileSync(
    sheet,
    `<!doctype html><meta charset="utf-8"><style>${STYLE}</style>${figures.join('')}`,
  )
  await page.goto(pathToFileURL(sheet).href)
  await page.screenshot({ path: join(target, `${name}.png`), fullPage: true })
}
await browser.close()
rmSync(folder, { recursive: true })
