/*
 * Gives the avatar code a small file system addressed by file URLs and confined to one directory.
 * Each URI passes through `inside`, which turns it into an absolute path or throws before the disk
 * is touched. Downloads go from `fetchImage` through `limited` into a file, with one abort signal
 * for the request and the writing.
 */
import { createWriteStream } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { CodeError } from '../lib/index.ts'

type FetchImage = (
  url: string,
  options: { signal: AbortSignal; credentials: 'omit'; redirect: 'error' },
) => Promise<Response>

export type AvatarFileInfo =
  | { exists: false }
  | {
      exists: true
      isDirectory: boolean
      size: number
      /** In seconds. */
      modificationTime: number
    }

/** Whoever names a picture decides how large it is. */
const MOST_BYTES = 25 * 1024 * 1024

/**
 * Counts the bytes that really arrive. The check comes before the `yield`, so the chunk that
 * passes the limit is never written; exactly 25 MiB still goes through.
 */
async function* limited(body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let bytes = 0
  for await (const chunk of body) {
    bytes += chunk.length
    if (bytes > MOST_BYTES) throw new CodeError('ERR_AVATAR_TOO_LARGE')
    yield chunk
  }
}

export type AvatarFileSystem = ReturnType<typeof createDesktopAvatarFileSystem>

/** Files by URL, for the avatar code: none of its operations leaves the directory. */
export function createDesktopAvatarFileSystem(directory: string, fetchImage: FetchImage = fetch) {
  const root = resolve(directory)
  const folder = (name: string): string => pathToFileURL(join(root, name) + sep).href

  // `resolve` folds ".." before the comparison. The separator at the end matters: with the root
  // "/data/a", the path "/data/ab/x" would otherwise match. The root itself is refused too, so it
  // cannot be deleted or moved.
  function inside(uri: string): string {
    const path = resolve(fileURLToPath(uri))
    if (!path.startsWith(root + sep)) throw new CodeError('ERR_AVATAR_PATH')
    return path
  }

  return {
    documentDirectory: folder('documents'),
    cacheDirectory: folder('cache'),
    EncodingType: { Base64: 'base64' } as const,

    async getInfoAsync(uri: string): Promise<AvatarFileInfo> {
      try {
        const stats = await stat(inside(uri))
        const { size, mtimeMs } = stats
        return {
          exists: true,
          isDirectory: stats.isDirectory(),
          size,
          modificationTime: mtimeMs / 1000,
        }
      } catch (error) {
        // Only a missing entry is an answer. Other errors, `ERR_AVATAR_PATH` from `inside` among
        // them, go on to the caller.
        if (error instanceof Error && 'code' in error && error.code === 'ENOENT') {
          return { exists: false }
        }
        throw error
      }
    },

    async makeDirectoryAsync(uri: string, { intermediates = true } = {}): Promise<void> {
      await mkdir(inside(uri), { recursive: intermediates, mode: 0o700 })
    },

    copyAsync: async ({ from, to }: { from: string; to: string }): Promise<void> =>
      copyFile(inside(from), inside(to)),

    moveAsync: async ({ from, to }: { from: string; to: string }): Promise<void> =>
      rename(inside(from), inside(to)),

    // `force` only silences a missing path. Folders go with their contents in either case.
    deleteAsync: async (uri: string, { idempotent = true } = {}): Promise<void> =>
      rm(inside(uri), { recursive: true, force: idempotent }),

    readDirectoryAsync: async (uri: string): Promise<string[]> => readdir(inside(uri)),

    readAsStringAsync: async (
      uri: string,
      { encoding = 'base64' }: { encoding?: BufferEncoding } = {},
    ): Promise<string> => readFile(inside(uri), encoding),

    /** Fetches nothing until `downloadAsync`. What a failed one wrote is the caller's to delete. */
    createDownloadResumable(url: string, uri: string) {
      if (!['http:', 'https:'].includes(new URL(url).protocol))
        throw new CodeError('ERR_AVATAR_URL')
      const path = inside(uri)
      // There is one controller for each task, and an abort is final: after `cancelAsync`, a
      // further `downloadAsync` of the same task rejects.
      const controller = new AbortController()
      const { signal } = controller

      return {
        async downloadAsync(): Promise<{ status: number }> {
          const { ok, status, body } = await fetchImage(url, {
            signal,
            credentials: 'omit',
            redirect: 'error',
          })
          // The file is opened only for a successful answer with a body, so an error page never
          // replaces an existing file. In the other case the body is cancelled to release the
          // connection.
          if (ok && body) {
            const file = createWriteStream(path, { mode: 0o600 })
            await pipeline(body, limited, file, { signal })
          } else await body?.cancel()
          return { status }
        },

        // Resolves without waiting for the download to stop; the `AbortError` comes out of
        // `downloadAsync`.
        cancelAsync: async (): Promise<void> => controller.abort(),
      }
    },
  }
}
