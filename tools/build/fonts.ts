import { copyFile, link, mkdir, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'

const packages = resolve(import.meta.dirname, '../../node_modules/@expo-google-fonts')

const FILES = {
  'fonts/NotoSansSC-Regular.ttf': 'noto-sans-sc/400Regular/NotoSansSC_400Regular.ttf',
  'fonts/NotoSansSC-Medium.ttf': 'noto-sans-sc/500Medium/NotoSansSC_500Medium.ttf',
  'fonts/NotoSansSC-Bold.ttf': 'noto-sans-sc/700Bold/NotoSansSC_700Bold.ttf',
  'fonts/RobotoMono-Regular.ttf': 'roboto-mono/400Regular/RobotoMono_400Regular.ttf',
  'licences/noto-sans-sc.txt': 'noto-sans-sc/LICENSE_FONT',
  'licences/roboto-mono.txt': 'roboto-mono/LICENSE_FONT',
}

/** The fonts of the pages with their licences. They are large, so that a link has to do if it can. */
export async function addFonts(folder: string): Promise<void> {
  await Promise.all(
    Object.entries(FILES).map(async ([file, source]) => {
      const [from, to] = [join(packages, source), join(folder, file)]
      await mkdir(dirname(to), { recursive: true })
      await rm(to, { force: true })
      await link(from, to).catch(() => copyFile(from, to))
    }),
  )
}
