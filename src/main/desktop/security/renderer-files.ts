import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { assetFiles } from '@quorl/ui-shared/assets'
import { FLUENT_EMOJI_IMAGES } from '@quorl/ui-shared/emoji'

const pageFiles = (page: string) => [`${page}.html`, `${page}.js`, `${page}.css`]

/** All that a page may load of the program's folder. */
const RENDERER_FILES: readonly string[] = [
  ...pageFiles('page'),
  ...pageFiles('diagnostics'),
  'fonts/NotoSansSC-Regular.ttf',
  'fonts/NotoSansSC-Medium.ttf',
  'fonts/NotoSansSC-Bold.ttf',
  'fonts/RobotoMono-Regular.ttf',
  ...FLUENT_EMOJI_IMAGES.map((file) => `emoji-assets/${file}`),
  ...assetFiles,
]

export const rendererFiles = (program: string): string[] =>
  RENDERER_FILES.map((file) => pathToFileURL(join(program, file)).href)
