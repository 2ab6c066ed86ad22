import { readFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Paths } from './api.ts'

/** `XDG_DOWNLOAD_DIR="$HOME/Downloads"`, as the desktop keeps the folders that the user may rename. */
function downloads(home: string, config: string): string {
  try {
    const folders = readFileSync(join(config, 'user-dirs.dirs'), 'utf8')
    const [, folder] = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(folders) ?? []
    if (folder) return folder.replace(/^\$HOME/, home)
  } catch {
    // Not every desktop writes the file.
  }
  return join(home, 'Downloads')
}

export function paths(): Paths {
  const home = homedir()
  const config = process.env.XDG_CONFIG_HOME || join(home, '.config')
  return { appData: config, downloads: downloads(home, config), temp: tmpdir() }
}
