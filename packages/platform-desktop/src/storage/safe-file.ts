import { randomUUID } from 'node:crypto'
import type { BigIntStats } from 'node:fs'
import { chmod, lstat, mkdir, open, realpath, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { writeNewFile } from '../lib/index.ts'
import { DesktopStorageError } from './errors.ts'

const isWindows = process.platform === 'win32'

export async function assertDirectory(directory: string): Promise<void> {
  if (!(await lstat(directory)).isDirectory()) {
    throw new DesktopStorageError('ERR_STORAGE_UNSAFE_DIRECTORY')
  }
}

/** Makes the directory, for its owner alone, and answers its real path. */
export async function prepareDirectory(directory: string): Promise<string> {
  await mkdir(directory, { recursive: true, mode: 0o700 })
  await assertDirectory(directory)
  const path = await realpath(directory)
  if (!isWindows) await chmod(path, 0o700)
  return path
}

const stampOf = ({ ino, size, mtimeNs }: BigIntStats): string => `${ino} ${size} ${mtimeNs}`

/** A text that changes with the file, or nothing where there is none. */
export async function inspectFile(path: string): Promise<string | undefined> {
  const stats = await lstat(path, { bigint: true }).catch((error) => {
    if (error.code === 'ENOENT') return undefined
    throw error
  })
  if (!stats) return undefined
  // A second name, or a link in its place, would let others read or steer what is kept here.
  if (!stats.isFile() || stats.nlink !== 1n)
    throw new DesktopStorageError('ERR_STORAGE_UNSAFE_FILE')
  return stampOf(stats)
}

async function flushDirectory(path: string): Promise<void> {
  const directory = await open(path, 'r')
  try {
    await directory.sync()
  } finally {
    await directory.close()
  }
}

/** Afterwards the file is on the disk as a whole; after a failure or a crash, the old one may be. */
export async function replaceFile(path: string, bytes: Uint8Array): Promise<string> {
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    const stamp = stampOf(await writeNewFile(temporary, bytes))
    await inspectFile(path)
    await rename(temporary, path)
    if (!isWindows) await flushDirectory(dirname(path))
    return stamp
  } finally {
    await rm(temporary, { force: true }).catch(() => {
      console.warn('[desktop-storage] temp_cleanup_failed', { code: 'ERR_STORAGE_CLEANUP' })
    })
  }
}
