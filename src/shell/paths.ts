import { lstatSync, readFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { posix, win32 } from 'node:path'
import type { Paths } from './api.ts'

/** `XDG_DOWNLOAD_DIR="$HOME/Downloads"`, as the desktop keeps the folders that the user may rename. */
function namedDownloads(home: string, config: string): string | undefined {
  try {
    const folders = readFileSync(posix.join(config, 'user-dirs.dirs'), 'utf8')
    const [, folder] = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(folders) ?? []
    return folder?.replace(/^\$HOME/, home)
  } catch {
    return undefined // not every desktop writes the file
  }
}

/** Where the system keeps what belongs to its user. */
export function paths(
  platform: string = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  home = homedir(),
): Paths {
  const { join } = platform === 'win32' ? win32 : posix
  const common = { downloads: join(home, 'Downloads'), temp: tmpdir() }
  if (platform === 'win32') {
    return { ...common, appData: env.APPDATA || join(home, 'AppData', 'Roaming') }
  }
  if (platform === 'darwin') {
    return { ...common, appData: join(home, 'Library', 'Application Support') }
  }
  const appData = env.XDG_CONFIG_HOME || join(home, '.config')
  return { ...common, appData, downloads: namedDownloads(home, appData) ?? common.downloads }
}

/** The same by whichever path a file is reached, and another for one that has taken its place. */
export function identityOf(path: string): string {
  const found = lstatSync(path, { bigint: true, throwIfNoEntry: false })
  return `${found?.ino} ${found?.ctimeNs}`
}
