/*
 * Gives the size limit for a chosen file, writes the message that stands for the files until they
 * are uploaded, and later uploads them and builds the final one. The text from placeholderOf is
 * parsed and handed to prepareFrame with the local uris, which must be in the same order, as they
 * are matched by position. If one upload fails, the others are stopped and the whole call rejects.
 */
import { mapConcurrent } from '../../../../lib/index.ts'
import {
  ALBUM_UPLOAD_CONCURRENCY,
  FILE_MAX_BYTES,
  FILE_TRANSFER_MAX_BYTES,
  frameAlbum,
  frameMedia,
  type MediaFrame,
  type MediaItem,
  mediaFrameItems,
  parseMedia,
  VIDEO_MAX_BYTES,
} from '../../frames/index.ts'
import { createStop, type MediaSender, type OnProgress } from '../../media/index.ts'

/** A local file that is to be sent, and what is known of it. */
export interface MediaPick {
  readonly uri: string
  readonly mime: string
  readonly w?: number
  readonly h?: number
  readonly durationMs?: number
  readonly size?: number
}

export type MediaKind = 'image' | 'file' | 'video' | 'voice'

export const maxBytesOf = (kind: MediaKind, { mime }: MediaPick): number => {
  // Asked before the mime, so a video sent as a file gets the limit for files.
  if (kind === 'file') return FILE_TRANSFER_MAX_BYTES
  return mime.startsWith('video/') ? VIDEO_MAX_BYTES : FILE_MAX_BYTES
}

/**
 * What a message says until its files are stored. With them it is all that a send needs, also one
 * that begins after a restart.
 */
export function placeholderOf(
  mediaType: MediaKind,
  picks: readonly MediaPick[],
  words: Pick<MediaFrame, 'name' | 'caption'>,
): string {
  // A width or height of 0 counts as unknown and is left out, while an unknown size becomes 0.
  const items = picks.map(
    ({ mime, w, h, durationMs, size = 0 }): MediaItem => ({
      ref: { ck: '', nonce: '', sha256: '', size },
      mime,
      w: w || undefined,
      h: h || undefined,
      durationMs,
    }),
  )
  return items.length === 1
    ? frameMedia({ ...items[0], mediaType, ...words })
    : frameAlbum(mediaType, items, words.caption)
}

export interface PreparePorts {
  readonly mediaUpload: MediaSender
  readonly owner: string
  readonly messageId: string
  readonly signal: AbortSignal
  /** Of all files together. */
  readonly onProgress: OnProgress
}

/** Stores the files for which the placeholder stands, and gives the message that brings them. */
export async function prepareFrame(
  placeholder: MediaFrame,
  uris: readonly string[],
  { mediaUpload, owner, messageId, signal, onProgress }: PreparePorts,
): Promise<string> {
  const { mediaType, name, caption } = placeholder
  const items = mediaFrameItems(placeholder)
  const ratios = items.map(() => 0)
  const stop = createStop(signal)

  function prepare(item: MediaItem, at: number): Promise<string> {
    const { mime, w, h, durationMs } = item
    const details = {
      mime,
      signal: stop.signal,
      onProgress(ratio: number) {
        // Every file weighs the same, whatever its size: with four files, one done and one half
        // done, the total is 1.5 / 4 = 0.375.
        ratios[at] = ratio
        onProgress(ratios.reduce((sum, each) => sum + each, 0) / ratios.length)
      },
    }
    const uri = uris[at]
    if (mediaType === 'file') {
      return mediaUpload.prepareFileFrame(uri, { ...details, name, caption })
    }
    if (mediaType === 'voice') return mediaUpload.prepareVoiceFrame(uri, { ...details, durationMs })
    // Decided for each item, so an album can mix pictures and videos.
    if (mime.startsWith('video/')) {
      return mediaUpload.prepareVideoFrame(uri, { ...details, w, h, durationMs, messageId })
    }
    return mediaUpload.prepareImageFrame(uri, { ...details, w, h, owner })
  }

  const frames = await mapConcurrent(items, ALBUM_UPLOAD_CONCURRENCY, async (item, at) => {
    // Keeps items that were still waiting for a free slot from starting after another has failed.
    stop.signal.throwIfAborted()
    const frame = parseMedia(await prepare(item, at))
    if (frame) return frame
    throw new Error(`第 ${at + 1} 张的帧解析不出来`)
  }).catch((error) => {
    stop.now()
    throw error
  })
  // Only file uploads were given the caption, so it is put back here for the other kinds.
  if (frames.length === 1) return frameMedia({ ...frames[0], caption })
  return frameAlbum(mediaType, frames.flatMap(mediaFrameItems), caption)
}
