import { AppCoreError, messageOf } from '../../../lib/index.ts'
import {
  MEDIA_CHUNK_BYTES,
  type MediaFrameRef,
  type MediaItem,
  SEAL_BYTES,
} from '../frames/index.ts'
import { assertTransferActive } from './cancellation.ts'
import { TRANSFER_STORAGE_RESERVE_BYTES } from './storage-errors.ts'

export interface PendingSourcePorts {
  assertTransferSpace(requiredBytes: number, stage: string): Promise<unknown>
  /** Makes a private copy of each file, or proves that it is one. The URIs keep their order. */
  retainPendingSources(
    owner: string,
    uris: readonly string[],
    signal?: AbortSignal,
  ): Promise<string[]>
  /** With what lies beside them, as a video's cover does. */
  removePendingSources(uris: readonly string[]): Promise<void>
  pendingSourceSize(uri: string): Promise<number>
  isPendingSource(uri: string): boolean
  /** These put a copy into the cache and give its URI there. */
  cacheSentVideo(owner: string, item: MediaItem, uri: string): Promise<string>
  cacheSentFile(owner: string, item: MediaItem, uri: string): Promise<string>
  /** A picture is there since its upload. */
  readCachedImage(owner: string, ref: MediaFrameRef): string | undefined
}

export type PendingSources = ReturnType<typeof createPendingSources>

/** What a message is made of while it is on its way: an upload and a retry read these copies. */
export function createPendingSources(ports: PendingSourcePorts) {
  const { retainPendingSources, removePendingSources } = ports

  async function archive(
    uri: string,
    owner: string | undefined,
    item: MediaItem,
    kind: string | undefined,
  ): Promise<string> {
    if (!ports.isPendingSource(uri)) return uri
    if (!owner) throw new Error('MEDIA_ACCOUNT_REQUIRED')
    if (kind === 'file') return ports.cacheSentFile(owner, item, uri)
    if (item.mime.startsWith('video/')) return ports.cacheSentVideo(owner, item, uri)
    const cached = item.ref && ports.readCachedImage(owner, item.ref)
    if (!cached) throw new Error('MEDIA_SENT_CACHE_MISSING')
    return cached
  }

  return {
    retainPendingSources,
    removePendingSources,

    /** Keeps a file that may be large. Fails if it isn't as long any more as it was. */
    async retainPendingFile(
      owner: string,
      uri: string,
      size: number,
      signal?: AbortSignal,
    ): Promise<string[]> {
      assertTransferActive(signal)
      const pieces = 2 * (Math.min(size, MEDIA_CHUNK_BYTES) + SEAL_BYTES)
      const required = size + pieces + TRANSFER_STORAGE_RESERVE_BYTES
      await ports.assertTransferSpace(required, 'retain_file_source')
      const uris = await retainPendingSources(owner, [uri], signal)
      const [copy = ''] = uris
      if ((await ports.pendingSourceSize(copy)) === size) return uris
      await removePendingSources(uris)
      throw new AppCoreError(
        'ERR_MEDIA_SOURCE_CHANGED',
        'the file is not the one that was measured',
      )
    },

    /**
     * Moves the sources of a sent message into the cache. One that fails keeps its URI: its copy is
     * still needed then.
     */
    async archivePendingSources(
      uris: readonly string[],
      owner: string | undefined,
      items: readonly MediaItem[],
      kind?: 'file',
    ): Promise<string[]> {
      if (uris.length !== items.length) throw new Error('MEDIA_SOURCE_COUNT_MISMATCH')
      const archived: string[] = []
      for (const [index, uri] of uris.entries()) {
        try {
          archived.push(await archive(uri, owner, items[index], kind))
        } catch (error) {
          const { code } = Object(error)
          console.warn('[pending-media] archive_failed', { index, code, message: messageOf(error) })
          archived.push(uri)
        }
      }
      return archived
    },
  }
}
