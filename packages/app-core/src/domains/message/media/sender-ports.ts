import type { ChunkManifest, MediaFrameRef } from '../frames/index.ts'
import type { OnProgress } from './progress.ts'
import type { MediaSizeCheck } from './size-checks.ts'

export interface UploadOptions {
  readonly kind: 'file' | 'video'
  readonly maxBytes: number
  readonly onProgress?: OnProgress
  readonly signal?: AbortSignal
}

/** What it takes to make a frame of a local file. Files are named by URIs of the host's own. */
export interface MediaSenderPorts {
  checkLocalMediaSize(uri: string, maxBytes?: number): Promise<MediaSizeCheck>
  readBytes(uri: string): Promise<Uint8Array>
  /** As it is seen: cameras store photos lying down. Undefined for what the host cannot open. */
  measureImage(bytes: Uint8Array): Promise<{ readonly w: number; readonly h: number } | undefined>
  /** The address at which this one object may be stored. It is never logged. */
  presignMedia(key: string, method: 'put'): Promise<string>
  uploadCiphertext(
    url: string,
    bytes: Uint8Array,
    onProgress?: OnProgress,
    signal?: AbortSignal,
  ): Promise<void>
  /** Seals and stores a file piece by piece. */
  uploadMediaChunks(uri: string, options: UploadOptions): Promise<ChunkManifest>
  /** The URI of a video's cover, a JPEG. */
  resolveVideoCover(uri: string): Promise<string>
  /** Keeps what was sent, so that its sender never downloads it. Gives its URI. */
  saveCachedImage(owner: string, ref: MediaFrameRef, bytes: Uint8Array): Promise<string>
  /** A small JPEG of a picture. */
  imagePreviewBytes(uri: string): Promise<Uint8Array>
}
