import { randomUUID } from 'node:crypto'
import {
  type BigIntStats,
  closeSync,
  fstatSync,
  fsync,
  lstatSync,
  openSync,
  writeFileSync,
} from 'node:fs'
import { chmod, mkdir, realpath, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { DesktopStorageError } from './errors.ts'

const isWindows = process.platform === 'win32'

// This and `inspectFile` run before every read. They are synchronous, because the trip to a worker
// thread takes many times as long as the look itself.
export function assertDirectory(directory: string): void {
  if (!lstatSync(directory).isDirectory()) {
    throw new DesktopStorageError('ERR_STORAGE_UNSAFE_DIRECTORY')
  }
}

/** Makes the directory, for its owner alone, and answers its real path. */
export async function prepareDirectory(directory: string): Promise<string> {
  await mkdir(directory, { recursive: true, mode: 0o700 })
  assertDirectory(directory)
  const path = await realpath(directory)
  if (!isWindows) await chmod(path, 0o700)
  return path
}

const stampOf = ({ ino, size, mtimeNs }: BigIntStats): string => `${ino} ${size} ${mtimeNs}`

/** A text that changes with the file, or nothing where there is none. */
export function inspectFile(path: string): string | undefined {
  const stats = lstatSync(path, { bigint: true, throwIfNoEntry: false })
  if (!stats) return undefined
  // A second name, or a link in its place, would let others read or steer what is kept here.
  if (!stats.isFile() || stats.nlink !== 1n) {
    throw new DesktopStorageError('ERR_STORAGE_UNSAFE_FILE')
  }
  return stampOf(stats)
}

const flush = promisify(fsync)

/**
 * Writes the bytes, if any, and waits until the file or directory is on the disk. The other steps
 * reach only the system's cache, so they are synchronous for the same reason as the looks above.
 */
async function flushed(path: string, flags: 'wx' | 'r', bytes?: Uint8Array): Promise<BigIntStats> {
  const file = openSync(path, flags, 0o600)
  try {
    if (bytes) writeFileSync(file, bytes)
    await flush(file)
    return fstatSync(file, { bigint: true })
  } finally {
    closeSync(file)
  }
}

/** Without this, a power failure may bring back the file that the last one has replaced. */
export async function flushDirectoryOf(path: string): Promise<void> {
  if (!isWindows) await flushed(dirname(path), 'r')
}

/**
 * Answers the stamp of the new file once it is on the disk. A failure or a crash leaves the old file
 * or the new one, never a mixture.
 */
export async function replaceFile(path: string, bytes: Uint8Array): Promise<string> {
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    const stamp = stampOf(await flushed(temporary, 'wx', bytes))
    inspectFile(path)
    await rename(temporary, path)
    await flushDirectoryOf(path)
    return stamp
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {
      console.warn('[desktop-storage] temp_cleanup_failed', { code: 'ERR_STORAGE_CLEANUP' })
    })
    throw error
  }
}
