/*
 * Offers a string map kept in one file, with operations that pass as callbacks to a file handle
 * acquired by path. Each call waits for the directory to be prepared, then runs on the map as a
 * read or a write, and failures come out as `DesktopStorageError`. Once a close has been asked
 * for, further operations are refused.
 */
import { join, resolve } from 'node:path'
import { DesktopStorageError } from './errors.ts'
import type { Codec, StringMap } from './map-file.ts'
import { prepareDirectory } from './safe-file.ts'
import { acquireFile, releaseFile } from './shared-file.ts'

/**
 * An error that already has a storage code keeps it; others become `ERR_STORAGE_IO` with the
 * original as cause.
 */
const asStorageError = (error: unknown): DesktopStorageError =>
  error instanceof DesktopStorageError
    ? error
    : new DesktopStorageError('ERR_STORAGE_IO', { cause: error })

async function openFile(directory: string, fileName: string) {
  try {
    const path = join(await prepareDirectory(directory), fileName)
    return { path, file: acquireFile(path) }
  } catch (error) {
    console.warn('[desktop-storage] directory_failed', { code: 'ERR_STORAGE_DIRECTORY' })
    throw error
  }
}

export type FileStore = ReturnType<typeof createFileStore>

/** Strings by key, all in one file. What a write brought is on the disk when its promise resolves. */
export function createFileStore(directory: string, fileName: string, codec: Codec) {
  const access = { directory: resolve(directory), codec }
  const opened = openFile(access.directory, fileName)
  opened.catch(() => {}) // each operation meets it anew
  let closing: Promise<void> | undefined

  async function reported<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } catch (cause) {
      const error = asStorageError(cause)
      console.warn('[desktop-storage] operation_failed', { code: error.code })
      throw error
    }
  }

  async function run<T>(writes: boolean, operation: (map: StringMap) => T): Promise<T> {
    if (closing !== undefined) throw new DesktopStorageError('ERR_STORAGE_CLOSED')
    return reported(async () => (await opened).file.run(access, writes, operation))
  }

  const read = <T>(operation: (map: StringMap) => T) => run(false, operation)
  const write = (operation: (map: StringMap) => void) => run(true, operation)

  async function close(): Promise<void> {
    // Operations asked for earlier began waiting for `opened` first, so they reach the file before
    // `drained` is called. The path is released only when `drained` has resolved.
    const { path, file } = await opened
    await file.drained()
    releaseFile(path)
  }

  return {
    get: (key: string) => read((map) => map.get(key) ?? null),

    set: (key: string, value: string) => write((map) => void map.set(key, value)),

    remove: (key: string) => write((map) => void map.delete(key)),

    keysWithPrefix: (prefix: string) =>
      read((map) => [...map.keys()].filter((key) => key.startsWith(prefix))),

    // An empty list counts as a read, so it asks for no write.
    removeMany: (keys: readonly string[]) =>
      run(keys.length > 0, (map) => {
        for (const key of keys) map.delete(key)
      }),

    removeByPrefixes: (prefixes: readonly string[]) =>
      run(prefixes.length > 0, (map) => {
        // A Map allows deleting the current key while its keys are walked; the rest are still
        // visited.
        for (const key of map.keys()) {
          if (prefixes.some((prefix) => key.startsWith(prefix))) map.delete(key)
        }
      }),

    /** Waits for what was asked before it. */
    close(): Promise<void> {
      closing ??= reported(close)
      return closing
    },
  }
}
