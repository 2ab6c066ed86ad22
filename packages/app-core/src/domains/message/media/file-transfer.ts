/*
 * Brings a file into the account's cache and returns its URI, downloading it when the cache does
 * not have it. Manifest, size and reference are checked before the cache or the network is
 * touched. A file sent whole takes the same road as one sent in pieces.
 */
import { ServiceError } from '../../../gateways/index.ts'
import { FILE_TRANSFER_MAX_BYTES, validFileChunks } from '../frames/index.ts'
import { fileCacheKey, fileSource, fileValue, type MediaValue } from './cache-keys.ts'
import { assertTransferActive } from './cancellation.ts'
import type { MediaTransfer } from './media-transfer.ts'
import type { OnProgress } from './progress.ts'
import type { TransferFile } from './transfer-io.ts'

export interface FileTransferPorts {
  readonly transfer: Pick<MediaTransfer, 'downloadMediaChunks'>
  readCachedFile(owner: string, value: MediaValue, size: number): string | undefined
  /** Takes the file itself, and gives its URI in the cache. */
  storeFile(owner: string, value: MediaValue, file: TransferFile): Promise<string>
}

export function createFileTransfer({ transfer, readCachedFile, storeFile }: FileTransferPorts) {
  return {
    /** Gives the file's URI in the cache, however it was sent. */
    async receiveFile(
      owner: string,
      value: MediaValue,
      { signal, onProgress }: { signal?: AbortSignal; onProgress?: OnProgress } = {},
    ): Promise<string> {
      const source = fileSource(value)
      // A single reference has no manifest; its fields are checked by fileCacheKey further down.
      if (source.kind !== 'single' && !validFileChunks(source.chunks)) {
        throw new ServiceError('ERR_FILE_MANIFEST', 'Invalid file manifest')
      }
      const { size } = source.kind === 'single' ? source.ref : source.chunks
      if (!Number.isSafeInteger(size) || size < 0 || size > FILE_TRANSFER_MAX_BYTES) {
        throw new ServiceError('ERR_FILE_SIZE', 'File size unavailable or over limit')
      }
      // Called for its checks alone, and the name is dropped. It throws for a malformed hash, an
      // empty key or nonce, and for a video manifest.
      fileCacheKey(owner, value)
      assertTransferActive(signal)
      const cached = readCachedFile(owner, fileValue(value), size)
      if (cached) {
        onProgress?.(1)
        return cached
      }
      return transfer.downloadMediaChunks(owner, {
        kind: 'file',
        refs: source.kind === 'single' ? [source.ref] : source.chunks.refs,
        size,
        signal,
        onProgress,
        publish(file) {
          // The last point at which a cancelled transfer can be kept out of the cache.
          assertTransferActive(signal)
          return storeFile(owner, fileValue(value), file)
        },
      })
    },
  }
}
