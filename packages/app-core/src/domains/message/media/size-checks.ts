/*
 * Decides from a file's size and kind whether it may be sent, and sorts lists of items by that
 * answer. The facts come from an `inspect` function that the caller supplies; `checkMediaSize`
 * then judges the number alone. A file that can't be inspected, is absent or is a directory gets
 * the same answer, 'unavailable', and the log holds the details.
 */
import { messageOf } from '../../../lib/index.ts'
import { FILE_MAX_BYTES } from '../frames/index.ts'

export type MediaSizeCheck =
  | { readonly ok: true; readonly size: number }
  | { readonly ok: false; readonly reason: 'unavailable' }
  | { readonly ok: false; readonly reason: 'too-large'; readonly maxBytes: number }

export interface LocalFileFacts {
  readonly exists: boolean
  readonly isDirectory: boolean
  readonly size: number
}

export interface RejectedMedia<T> {
  readonly item: T
  readonly reason: 'unavailable' | 'too-large'
  readonly maxBytes?: number
}

const UNAVAILABLE = { ok: false, reason: 'unavailable' } as const

/**
 * The limit itself still passes: with `maxBytes` 100, a size of 100 is ok and 101 is too large.
 * Zero passes too, while NaN, an infinite or a negative size counts as unavailable. An undefined
 * limit becomes `FILE_MAX_BYTES`.
 */
export function checkMediaSize(size: number, maxBytes = FILE_MAX_BYTES): MediaSizeCheck {
  if (!Number.isFinite(size) || size < 0) return UNAVAILABLE
  return size > maxBytes ? { ok: false, reason: 'too-large', maxBytes } : { ok: true, size }
}

export type MediaSizeInspector = ReturnType<typeof createMediaSizeInspector>

/** Tells whether local files can be sent before anything is read of them. It never fails. */
export function createMediaSizeInspector(inspect: (uri: string) => Promise<LocalFileFacts>) {
  async function checkLocalMediaSize(uri: string, maxBytes?: number): Promise<MediaSizeCheck> {
    try {
      const { exists, isDirectory, size } = await inspect(uri)
      if (exists && !isDirectory) return checkMediaSize(size, maxBytes)
      console.warn('[media-size] 文件不存在或是目录:', { exists, isDirectory })
    } catch (error) {
      // `Object` makes this work for whatever was thrown: destructuring null or undefined directly
      // would throw again, out of this handler.
      const { code } = Object(error)
      console.warn('[media-size] 读取文件大小失败:', { code, message: messageOf(error) })
    }
    return UNAVAILABLE
  }

  return {
    checkLocalMediaSize,

    /** Both lists keep the order of the items. */
    async partitionMediaBySize<T>(
      items: readonly T[],
      uriOf: (item: T) => string,
      maxBytesOf: (item: T) => number = () => FILE_MAX_BYTES,
    ): Promise<{ accepted: T[]; rejected: RejectedMedia<T>[] }> {
      // The checks run side by side, yet the results keep the order of the items. A failed
      // inspection becomes an answer, so one bad file doesn't reject the whole batch.
      const checks = await Promise.all(
        items.map((item) => checkLocalMediaSize(uriOf(item), maxBytesOf(item))),
      )
      const accepted: T[] = []
      const rejected: RejectedMedia<T>[] = []
      for (const [at, check] of checks.entries()) {
        const item = items[at]
        if (check.ok) accepted.push(item)
        else {
          // Takes `ok` off, which leaves the reason and, for 'too-large' only, the limit that was
          // exceeded.
          const { ok, ...why } = check
          rejected.push({ item, ...why })
        }
      }
      return { accepted, rejected }
    },
  }
}
