import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import sharp from 'sharp'
import { bundleProgram } from './bundle.ts'
import { addLicences } from './licences.ts'
import { buildPages } from './pages.ts'

const root = resolve(import.meta.dirname, '../..')
const ICON = join(root, 'packages/ui-shared/src/assets/shell-assets/quorl-logo.svg')
const ICON_SIZE = 64
const PROCESSES = {
  'decoder-process': join(root, 'src/main/desktop/pictures/decoder-process.ts'),
}

function commit(): string | undefined {
  try {
    return execFileSync('git', ['rev-parse', 'HEAD'], { cwd: root, stdio: 'pipe' })
      .toString()
      .trim()
  } catch {
    return undefined // made from an archive of the sources
  }
}

function writeBuildInfo(folder: string): void {
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const info = { version, commit: commit(), logProfile: 'test' }
  writeFileSync(join(folder, 'build-info.json'), JSON.stringify(info))
}

/** Panels are light or dark, and the logo is dark: it lies on a ground of its own. */
const GROUND = Buffer.from(
  `<svg xmlns="http://www.w3.org/2000/svg" width="${ICON_SIZE}" height="${ICON_SIZE}">
    <rect width="100%" height="100%" rx="14" fill="white"/></svg>`,
)
const MARGIN = 6

async function drawIcon(scale: number) {
  const length = scale * (ICON_SIZE - 2 * MARGIN)
  const logo = await sharp(ICON, { density: 288 * scale })
    .resize(length, length)
    .toBuffer()
  return sharp(GROUND, { density: 72 * scale })
    .composite([{ input: logo }])
    .ensureAlpha()
}

/** The desktop's panels take pixels, and its menus a larger picture. */
async function paintIcons(folder: string): Promise<void> {
  const [small, large] = await Promise.all([1, 4].map(drawIcon))
  writeFileSync(join(folder, 'icon.rgba'), await small.raw().toBuffer())
  await large.png().toFile(join(folder, 'icon.png'))
}

/** The whole program with its pages. Tests give an entry of their own. */
export async function buildProgram(folder: string, entry = 'src/main/main.ts'): Promise<void> {
  const packages = await bundleProgram(join(root, entry), folder, PROCESSES)
  const [others] = await Promise.all([buildPages(folder), paintIcons(folder)])
  addLicences(folder, [...packages, ...others])
  writeBuildInfo(folder)
}
