import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { copyFile, link, lstat, mkdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { fileSaveName } from '@quorl/app-core/lib'
import { FilePlatformError } from '@quorl/platform-desktop/files'

const OPENED = /\.(pdf|docx?|xlsx?|pptx?|txt|csv|jpe?g|png|webp|gif|mp4|mov|webm|mp3|wav|ogg)$/i
const OPENED_DOWNLOAD = /\.(m4v|aac|m4a)$/i

/** Everything else could be a program: it is only shown in its folder. */
export const mayOpen = (name: string): boolean => OPENED.test(name)
export const mayOpenDownload = (name: string): boolean =>
  mayOpen(name) || OPENED_DOWNLOAD.test(name)

/** The name that a sender gave, or a plain one where no file could have it. */
export function safeName(name: string): string {
  try {
    return fileSaveName(name, 'file')
  } catch {
    return 'file'
  }
}

const isThere = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    (error) => {
      if (error.code === 'ENOENT') return false
      throw error
    },
  )

/**
 * A copy under its own name, for the system's programs: what they change in it stays, and never
 * touches the file that was checked.
 */
export async function exportCopy(
  file: string,
  name: string,
  assertCurrent: () => void,
): Promise<string> {
  const directory = join(dirname(file), 'exports', basename(file))
  const target = join(directory, safeName(name))
  await mkdir(directory, { recursive: true, mode: 0o700 })
  if (!(await isThere(target))) {
    const temporary = join(directory, `.${randomUUID()}`)
    try {
      await copyFile(file, temporary, constants.COPYFILE_EXCL)
      assertCurrent()
      await link(temporary, target).catch((error) => {
        if (error.code !== 'EEXIST') throw error
      })
    } finally {
      await rm(temporary, { force: true })
    }
  }
  if (!(await lstat(target)).isFile()) throw new FilePlatformError('ERR_FILE_GRANT')
  assertCurrent()
  return target
}
