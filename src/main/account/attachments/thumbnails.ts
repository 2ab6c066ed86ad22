import {
  type MediaFrameRef,
  type MediaItem,
  THUMBNAIL_MAX_BYTES,
} from '@quorl/app-core/domains/message'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { isPendingSource, type MediaCache } from './media-cache.ts'

/** A small picture of a message's item. Two with the same name are the same picture. */
export interface MediaThumbnail {
  readonly name: string
  readonly mime: string
  /**
   * Downloads it where nothing local shows the item. Fails for what is no picture, whatever its
   * sender calls it, and for one that would fill the page's memory.
   */
  read(): Promise<Uint8Array>
}

export interface ThumbnailPorts {
  readonly cache: MediaCache
  cachedName(item: MediaItem, kind: 'image'): string | undefined
  /** Gives the name of the small picture that came with the item. */
  obtainPreview(ref: MediaFrameRef, signal: AbortSignal | undefined): Promise<string>
  assertOwner(): void
}

/** What the page can draw. */
const DISPLAYABLE = ['image/jpeg', 'image/png', 'image/webp']

const isMissing = (error: unknown): boolean => Object(error).code === 'ENOENT'

const previewOf = ({ thumbnail }: MediaItem): MediaFrameRef | undefined =>
  thumbnail?.sha256 && thumbnail.size > 0 && thumbnail.size <= THUMBNAIL_MAX_BYTES
    ? thumbnail
    : undefined

export function createThumbnails(ports: ThumbnailPorts) {
  const { cache, cachedName, obtainPreview, assertOwner } = ports

  /** What is shown of an item while it is on its way. */
  function pendingName(uri: string | undefined, isVideo: boolean): string | undefined {
    if (!uri || !isPendingSource(uri)) return
    const name = isVideo ? `${uri}.jpg` : uri
    return cache.exists(name) ? name : undefined
  }

  return (
    item: MediaItem,
    uri: string | undefined,
    isVideo: boolean,
    signal?: AbortSignal,
  ): MediaThumbnail | undefined => {
    const preview = previewOf(item)
    const isPicture = !isVideo && DISPLAYABLE.includes(item.mime)
    const picture = isPicture ? cachedName(item, 'image') : undefined
    const pending = isPicture || isVideo ? pendingName(uri, isVideo) : undefined
    const local = picture ?? pending
    const name = local ?? (preview && cache.present(preview, preview.size))
    if (!name && !preview) return

    async function readTile(): Promise<Uint8Array> {
      try {
        if (name) return await cache.tile(name)
      } catch (error) {
        if (!isMissing(error)) throw error
      }
      // A source that was sent meanwhile is gone, and may be in the cache.
      const sent = isPicture ? cachedName(item, 'image') : undefined
      if (sent) return cache.tile(sent)
      if (preview) return cache.tile(await obtainPreview(preview, signal))
      throw new DesktopSessionError('ERR_FILE_UNAVAILABLE')
    }

    function assertWanted(): void {
      assertOwner()
      signal?.throwIfAborted()
    }

    return {
      name: name ?? (preview ? cache.cacheName(preview) : ''),
      mime: local && !isVideo ? item.mime : 'image/jpeg',
      async read() {
        assertWanted()
        const tile = await readTile()
        assertWanted()
        return tile
      },
    }
  }
}
