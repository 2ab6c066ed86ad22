import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { link, mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  type LocalFileFacts,
  type MediaValue,
  mediaCacheKey,
} from '@quorl/app-core/domains/message/media'
import { tilePicture } from '../../desktop/pictures/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'

export const PENDING = 'pending-media/'

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
const NAME = /^([0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}(\.jpg)?|[0-9a-f]{64}\.media)$/

export const isUuid = (text: string): boolean => UUID.test(text)

const tileOf = (name: string): string => name.replace(/media$/, 'tile')

const nameOf = (uri: string): string => (uri.startsWith(PENDING) ? uri.slice(PENDING.length) : uri)

/** Whether it names a file that was chosen and is still needed for sending. */
export const isPendingSource = (uri: string): boolean => isUuid(nameOf(uri))

export type MediaCache = ReturnType<typeof createMediaCache>

/** The files of an account's media, each under a name that is made from its keys. */
export function createMediaCache(directory: string, account: string) {
  const pathOf = (name: string) => join(directory, name)
  const cacheName = (value: MediaValue) => `${basename(mediaCacheKey(account, value))}.media`

  /** Under its name there is never a part of a file. */
  async function place(name: string, make: (temporary: string) => Promise<void>): Promise<string> {
    const temporary = pathOf(`part-${randomUUID()}`)
    try {
      await make(temporary)
      await rename(temporary, pathOf(name))
      return name
    } finally {
      await rm(temporary, { force: true })
    }
  }

  const write = (name: string, bytes: Uint8Array) =>
    place(name, (temporary) => writeFile(temporary, bytes, { flag: 'wx', mode: 0o600 }))

  /** Whatever a row says, only the files of this account are read. */
  function sourcePath(uri: string): string {
    const name = nameOf(uri)
    if (NAME.test(name)) return pathOf(name)
    throw new DesktopSessionError('ERR_FILE_GRANT')
  }

  return {
    directory,
    cacheName,
    sourcePath,
    makeDirectory: () => mkdir(directory, { recursive: true, mode: 0o700 }),
    exists: (uri: string): boolean => existsSync(sourcePath(uri)),
    pendingUris: (): string[] =>
      existsSync(directory)
        ? readdirSync(directory)
            .filter(isUuid)
            .map((name) => PENDING + name)
        : [],

    async inspect(uri: string): Promise<LocalFileFacts> {
      const stats = await stat(sourcePath(uri))
      return { exists: true, isDirectory: stats.isDirectory(), size: stats.size }
    },

    /** The name of a file that is there. One of another length does not count. */
    present(value: MediaValue, size: number): string | undefined {
      const name = cacheName(value)
      const stats = lstatSync(pathOf(name), { throwIfNoEntry: false })
      return stats?.isFile() && stats.size === size ? name : undefined
    },

    /** These three give the name. The first one makes no second copy of the file. */
    keep: (value: MediaValue, source: string): Promise<string> =>
      place(cacheName(value), (temporary) => link(source, temporary)),
    take: (value: MediaValue, source: string): Promise<string> =>
      place(cacheName(value), (temporary) => rename(source, temporary)),
    write: (value: MediaValue, bytes: Uint8Array): Promise<string> =>
      write(cacheName(value), bytes),

    /** What a chat shows of a picture. It is made once: a large photo takes a while. */
    async tile(uri: string): Promise<Uint8Array> {
      const isKept = uri.endsWith('.media')
      const known = isKept ? await readFile(pathOf(tileOf(uri))).catch(() => {}) : undefined
      if (known) return known
      const tile = await tilePicture(sourcePath(uri))
      // On a full disk, it is made again for whoever looks next.
      if (isKept) await write(tileOf(uri), tile).catch(() => {})
      return tile
    },

    async remove(name: string): Promise<void> {
      for (const file of [name, tileOf(name)]) await rm(pathOf(file), { force: true })
    },
  }
}
