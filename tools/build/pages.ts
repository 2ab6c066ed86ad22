import { existsSync } from 'node:fs'
import { copyFile, mkdir, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { build } from 'esbuild'
import sharp from 'sharp'
import { assetFiles } from '../../packages/ui-shared/src/assets/index.ts'
import { mediaUrl } from '../../src/shell/media-url.ts'

const root = resolve(import.meta.dirname, '../..')
const assets = join(root, 'packages/ui-shared/src/assets')

const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self'",
  "img-src 'self' quorl-avatar: quorl-media:",
  `media-src quorl-media: ${mediaUrl('quorl-media://')}`,
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

const documentOf = (page: string): string => `<!doctype html>
<html lang="zh-CN">
  <head>
    <meta charset="utf-8">
    <meta http-equiv="Content-Security-Policy" content="${POLICY}">
    <title>Quorl</title>
    <link rel="stylesheet" href="${page}.css">
    <script defer src="${page}.js"></script>
  </head>
  <body>
    <div id="root"></div>
  </body>
</html>
`

/**
 * What shows as PNG may be drawn as SVG, and is painted here at three times the drawing's size. The
 * manifests also name the pictures of screens that don't exist yet; those have no file.
 */
async function copyAsset(file: string, folder: string): Promise<void> {
  const from = join(assets, file)
  const to = join(folder, file)
  await mkdir(dirname(to), { recursive: true })
  if (existsSync(from)) return copyFile(from, to)
  const drawing = from.replace(/\.png$/, '.svg')
  if (existsSync(drawing))
    await sharp(drawing, { density: 72 * 3 })
      .png()
      .toFile(to)
}

/** Each page has one script and one stylesheet of its name: the program lets it load no others. */
export async function buildPages(folder: string): Promise<void> {
  const pages = {
    page: join(root, 'src/renderer/start/index.tsx'),
    diagnostics: join(root, 'src/renderer/diagnostics/index.tsx'),
  }
  await Promise.all([
    build({
      entryPoints: pages,
      outdir: folder,
      bundle: true,
      format: 'iife',
      jsx: 'automatic',
      minify: true,
      define: { 'process.env.NODE_ENV': '"production"' },
      // They lie beside the page.
      external: ['*.svg', '*.png', '*.ttf'],
      logLevel: 'warning',
    }),
    // It travels as text into a world of its own.
    build({
      entryPoints: { bridge: join(root, 'src/bridge/script.ts') },
      outdir: folder,
      bundle: true,
      format: 'iife',
      minify: true,
      logLevel: 'warning',
    }),
    ...Object.keys(pages).map((page) => writeFile(join(folder, `${page}.html`), documentOf(page))),
    ...assetFiles.map((file) => copyAsset(file, folder)),
  ])
}
