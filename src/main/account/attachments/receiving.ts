import {
  type MediaItem,
  mediaItemReady,
  mediaItemRefs,
  mediaItemSize,
  VIDEO_MAX_BYTES,
} from '@quorl/app-core/domains/message'
import {
  createFileTransfer,
  createImageTransfer,
  fileValue,
  type MediaTransfer,
  type OnProgress,
  type TransferFile,
  type TransferIo,
} from '@quorl/app-core/domains/message/media'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { MediaCache } from './media-cache.ts'
import { createDownloadWorkspace } from './transfer-files.ts'

export type MediaKind = 'image' | 'video' | 'voice' | 'file'

export interface ObtainOptions {
  readonly signal?: AbortSignal
  readonly onProgress?: OnProgress
}

export interface ReceivingPorts {
  readonly account: string
  readonly cache: MediaCache
  readonly io: TransferIo
  readonly transfer: MediaTransfer
  presignMedia(key: string, method: 'get'): Promise<string>
  assertOwner(did?: string): void
}

/** What identifies an item of this kind in the cache. */
const keyValue = (item: MediaItem, kind: MediaKind) => (kind === 'video' ? item : fileValue(item))

/** Brings what others have sent into the account's cache. */
export function createReceiving(ports: ReceivingPorts) {
  const { account, cache, io, transfer, presignMedia, assertOwner } = ports
  const { directory, present } = cache

  const images = createImageTransfer({
    readCachedImage: (_, ref) => present(ref, ref.size),
    presignMedia,

    async downloadImageCiphertext(url, expectedBytes, onProgress, signal) {
      const workspace = await createDownloadWorkspace(directory)
      try {
        await io.assertTransferSpace(2 * expectedBytes, 'receive_image')
        const download = io.downloadTransferFile(url, expectedBytes, onProgress, workspace, signal)
        return io.readTransferBytes(await download, expectedBytes)
      } finally {
        await workspace.dispose()
      }
    },

    async saveCachedImage(did, ref, bytes) {
      assertOwner(did)
      if (bytes.length !== ref.size) throw new DesktopSessionError('ERR_MEDIA_SIZE')
      return cache.write(ref, bytes)
    },
  })

  const files = createFileTransfer({
    transfer,
    readCachedFile: (_, value, size) => present(value, size),
    async storeFile(did, value, { uri }) {
      assertOwner(did)
      return cache.take(value, uri)
    },
  })

  async function receiveVideo(item: MediaItem, { signal, onProgress }: ObtainOptions) {
    const size = mediaItemSize(item)
    if (item.fileChunks || size === 0 || size > VIDEO_MAX_BYTES) {
      throw new DesktopSessionError('ERR_MEDIA_SIZE')
    }
    const cached = present(item, size)
    if (cached) {
      onProgress?.(1)
      return cached
    }
    return transfer.downloadMediaChunks(account, {
      kind: 'video',
      refs: mediaItemRefs(item),
      size,
      signal,
      onProgress,
      async publish({ uri }: TransferFile) {
        signal?.throwIfAborted()
        assertOwner()
        return cache.take(item, uri)
      },
    })
  }

  async function receiveImage({ ref }: MediaItem, options: ObtainOptions): Promise<string> {
    if (!ref) throw new DesktopSessionError('ERR_FILE_UNAVAILABLE')
    const name = await images.resolveImageUri(account, ref, options)
    options.onProgress?.(1)
    return name
  }

  return {
    cachedName: (item: MediaItem, kind: MediaKind): string | undefined =>
      mediaItemReady(item) ? present(keyValue(item, kind), mediaItemSize(item)) : undefined,

    /** Gives the item's name once it is there. */
    async receive(item: MediaItem, kind: MediaKind, options: ObtainOptions): Promise<string> {
      if (!mediaItemReady(item)) throw new DesktopSessionError('ERR_FILE_UNAVAILABLE')
      if (kind === 'file') return files.receiveFile(account, item, options)
      return kind === 'video' ? receiveVideo(item, options) : receiveImage(item, options)
    },
  }
}
