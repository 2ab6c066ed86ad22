import { readFile } from 'node:fs/promises'
import { isDeepStrictEqual } from 'node:util'
import { DesktopStorageError } from './errors.ts'
import { formatMap, parseMap } from './map-text.ts'
import { assertDirectory, flushDirectoryOf, inspectFile, replaceFile } from './safe-file.ts'

export interface Codec {
  /** Throws while the store may not be used. */
  check(): void
  encode(text: string): Uint8Array
  decode(bytes: Uint8Array): string
}

export type StringMap = Map<string, string>

/** How one store reaches the file. */
export interface Access {
  /** As the store's owner named it: it may have become a link since it was opened. */
  readonly directory: string
  readonly codec: Codec
}

function decodeMap(codec: Codec, bytes: Uint8Array): StringMap {
  try {
    return parseMap(codec.decode(bytes))
  } catch (error) {
    if (error instanceof DesktopStorageError) throw error
    // Without its cause: a parser's message quotes the text, and the text may be secrets.
    throw new DesktopStorageError('ERR_STORAGE_CORRUPT')
  }
}

/** Remembers what the file holds, and looks each time whether it is still the same file. */
export function createMapFile(path: string) {
  let known: { codec: Codec; stamp: string | undefined; map: StringMap } | undefined

  return {
    async load({ directory, codec }: Access): Promise<StringMap> {
      codec.check()
      assertDirectory(directory)
      const stamp = inspectFile(path)
      if (known?.codec !== codec || known.stamp !== stamp) {
        const map = stamp === undefined ? new Map() : decodeMap(codec, await readFile(path))
        known = { codec, stamp, map }
      }
      return known.map
    },

    /** What the file holds already is not written again: that works on a full disk too. */
    async save({ codec }: Access, map: StringMap): Promise<void> {
      codec.check()
      if (known && isDeepStrictEqual([...known.map], [...map])) {
        return flushDirectoryOf(path) // whoever wrote it may have been stopped before that
      }
      const stamp = await replaceFile(path, codec.encode(formatMap(map)))
      known = { codec, stamp, map }
    },
  }
}
