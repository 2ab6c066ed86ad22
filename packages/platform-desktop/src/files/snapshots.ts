import { createHash, randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, open, readdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { openToRead, readChecked } from './checked-read.ts'
import { FilePlatformError, fileError } from './errors.ts'
import { saveFileBytes } from './save.ts'

/** A private copy of what the user chose, so that nothing changes behind the program's back. */
export interface FileSnapshot {
  readonly path: string
  /** The user's own file; absent where there was none. */
  readonly original?: string
  readonly name: string
  readonly size: number
  readonly digest: string
}

export type FileStore = Awaited<ReturnType<typeof createFileStore>>

type Fill = (
  write: (bytes: Uint8Array) => Promise<void>,
) => Promise<Pick<FileSnapshot, 'size' | 'digest'>>

const PREFIX = 'files-'
const NAME_LENGTH = 120

/** Keeps the extension. ASCII only, since file systems limit a name by its bytes. */
const cleanName = (name: string): string =>
  name.replace(/[^A-Za-z0-9._-]/g, '_').slice(-NAME_LENGTH)

async function remove(path: string, recursive = false): Promise<void> {
  try {
    await rm(path, { recursive, force: true })
  } catch (error) {
    console.warn('[desktop-files] cleanup_failed', { code: fileError(error) })
    throw error
  }
}

/** What a run that crashed has left: nobody else would ever delete it. */
async function removeLeftovers(parent: string): Promise<void> {
  const names = await readdir(parent)
  const leftovers = names.filter((name) => name.startsWith(PREFIX))
  await Promise.allSettled(leftovers.map((name) => remove(join(parent, name), true)))
}

/**
 * The parent must be a directory of one user and profile, never the system's shared temporary one:
 * whatever copies lie there are removed first.
 */
export async function createFileStore(parent: string, maxBytes: number) {
  await mkdir(parent, { recursive: true, mode: 0o700 })
  await removeLeftovers(parent)
  const directory = await mkdtemp(join(parent, PREFIX))
  const owned = new Set<string>()
  const underWay = new Set<Promise<unknown>>()
  let closed = false

  function assertOpen(): void {
    if (closed) throw new FilePlatformError('ERR_FILE_GRANT')
  }

  function assertOwned({ path }: FileSnapshot): void {
    if (closed || !owned.has(path)) throw new FilePlatformError('ERR_FILE_GRANT')
  }

  async function discard(path: string): Promise<void> {
    await remove(path)
    owned.delete(path)
  }

  /** Leaves no copy where `fill` fails, or the store is closed meanwhile. */
  async function makeCopy(name: string, fill: Fill): Promise<FileSnapshot> {
    assertOpen()
    const path = join(directory, `${randomUUID()}-${cleanName(name)}`)
    owned.add(path)
    try {
      const copy = await open(path, 'wx', 0o600)
      async function write(bytes: Uint8Array): Promise<void> {
        assertOpen()
        await copy.writeFile(bytes)
      }
      const content = await fill(write).finally(() => copy.close())
      assertOpen()
      return { path, name, ...content }
    } catch (error) {
      await discard(path)
      throw error
    }
  }

  function create(name: string, fill: Fill): Promise<FileSnapshot> {
    const copying = makeCopy(name, fill).finally(() => underWay.delete(copying))
    underWay.add(copying)
    return copying
  }

  async function read(snapshot: FileSnapshot, start = 0, end = snapshot.size): Promise<Uint8Array> {
    assertOwned(snapshot)
    const isRange = Number.isSafeInteger(start) && Number.isSafeInteger(end)
    if (!isRange || start < 0 || end < start || end > snapshot.size) {
      throw new FilePlatformError('ERR_ARGUMENT')
    }
    const bytes = new Uint8Array(end - start)
    const copy = await openToRead(snapshot.path)
    try {
      for (let at = 0; at < bytes.length; ) {
        const { bytesRead } = await copy.read(bytes, at, bytes.length - at, start + at)
        if (bytesRead === 0) throw new FilePlatformError('ERR_FILE_UNAVAILABLE')
        at += bytesRead
      }
      return bytes
    } finally {
      await copy.close()
    }
  }

  return {
    read,

    async capture(original: string, name = basename(original)): Promise<FileSnapshot> {
      const copy = await create(name, (write) => readChecked(original, maxBytes, write))
      return { ...copy, original }
    },

    async captureBytes(bytes: Uint8Array, name: string): Promise<FileSnapshot> {
      assertOpen()
      if (bytes.length > maxBytes) throw new FilePlatformError('ERR_FILE_TOO_LARGE')
      return create(basename(name), async (write) => {
        await write(bytes)
        return { size: bytes.length, digest: createHash('sha256').update(bytes).digest('hex') }
      })
    },

    /** Fails if the user's file is no longer what was captured. */
    async validateOriginal(snapshot: FileSnapshot): Promise<void> {
      assertOwned(snapshot)
      if (snapshot.original === undefined) return
      const { digest } = await readChecked(snapshot.original, maxBytes)
      if (digest !== snapshot.digest) throw new FilePlatformError('ERR_FILE_UNAVAILABLE')
    },

    async save(snapshot: FileSnapshot, destination: string, assertCurrent?: () => void) {
      if (destination === snapshot.original || owned.has(destination)) {
        throw new FilePlatformError('ERR_ARGUMENT')
      }
      await saveFileBytes(await read(snapshot), destination, assertCurrent)
    },

    async release({ path }: FileSnapshot): Promise<void> {
      if (owned.has(path)) await discard(path)
    },

    /** Tries every copy, whatever becomes of the others. */
    async close(): Promise<void> {
      closed = true
      await Promise.allSettled(underWay) // each stops at its next chunk
      const outcomes = await Promise.allSettled([...owned].map(discard))
      const failures = outcomes.flatMap((one) => (one.status === 'rejected' ? [one.reason] : []))
      if (failures.length > 0) throw new AggregateError(failures, 'ERR_FILE_CLEANUP')
      await remove(directory, true)
    },
  }
}
