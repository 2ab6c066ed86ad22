import { writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { build } from 'esbuild'
import { mediaUrl } from '../../src/shell/media-url.ts'
import { addFonts } from './fonts.ts'
import { packagesIn } from './licences.ts'
import { packedTexts } from './packed-texts.ts'
import { copyPictures } from './pictures.ts'

const root = resolve(import.meta.dirname, '../..')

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

/** What every bundle of React takes in place of the engine's globals. */
export const INJECTED = [join(root, 'src/renderer/start/set-immediate.ts')]

/**
 * Each page has one script and one stylesheet of its name: the program lets it load no others. Answers
 * the packages that these hold.
 */
export async function buildPages(folder: string): Promise<string[]> {
  const pages = {
    page: join(root, 'src/renderer/start/index.tsx'),
    diagnostics: join(root, 'src/renderer/diagnostics/index.tsx'),
  }
  const [{ metafile }] = await Promise.all([
    build({
      entryPoints: pages,
      outdir: folder,
      bundle: true,
      format: 'iife',
      jsx: 'automatic',
      minify: true,
      charset: 'utf8', // most languages would grow to twice their size
      define: { 'process.env.NODE_ENV': '"production"' },
      plugins: [packedTexts],
      inject: INJECTED,
      // They lie beside the page.
      external: ['*.svg', '*.png', '*.ttf'],
      metafile: true,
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
    copyPictures(folder),
    addFonts(folder),
  ])
  return packagesIn(metafile)
}
