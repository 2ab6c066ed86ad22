/*
 * Turns local pictures, files, videos and voice recordings into the text of a message, once their
 * bytes have been sealed and stored. Pictures, voice recordings and video covers are read whole
 * and go through `store`; files and videos are handed to the port that uploads in pieces. A frame
 * is built last, from the references that the uploads gave, so a failed main upload rejects and
 * leaves no text to send. Only the preview of a picture may fail without stopping the message. The
 * sender keeps no state between calls: stages and times belong to a single one.
 */
import { mediaKey } from '../../../gateways/index.ts'
import { messageOf } from '../../../lib/index.ts'
import {
  FILE_TRANSFER_MAX_BYTES,
  frameMedia,
  type MediaFrame,
  type MediaFrameRef,
  VIDEO_MAX_BYTES,
} from '../frames/index.ts'
import type { OnProgress } from './progress.ts'
import type { MediaSenderPorts } from './sender-ports.ts'
import { sealForFrame } from './transfer-chunks.ts'

/** An empty type, a side of zero or a length of zero say no more than none. */
interface MediaDetails {
  readonly mime?: string
  readonly onProgress?: OnProgress
  readonly signal?: AbortSignal
}

export interface ImageDetails extends MediaDetails {
  readonly w?: number
  readonly h?: number
  /** Whose cache keeps the picture. Without one it gets no preview either. */
  readonly owner?: string
}

export interface FileDetails extends MediaDetails {
  readonly name?: string
  readonly caption?: string
}

export interface VideoDetails extends MediaDetails {
  readonly w?: number
  readonly h?: number
  readonly durationMs?: number
  /** For the log. */
  readonly messageId: string
}

export interface VoiceDetails extends MediaDetails {
  readonly durationMs?: number
}

export type MediaSender = ReturnType<typeof createMediaSender>

/** Seals and stores a local file, and gives the text of the message that brings it to others. */
export function createMediaSender(ports: MediaSenderPorts) {
  // Taken off their object, these four are called without a `this`, so their implementations can't
  // rely on one.
  const { presignMedia, uploadCiphertext, uploadMediaChunks, saveCachedImage } = ports

  async function assertSize(uri: string, maxBytes?: number): Promise<void> {
    // Without a limit from the caller, the port applies its own.
    const check = await ports.checkLocalMediaSize(uri, maxBytes)
    if (check.ok) return
    throw new Error(check.reason === 'too-large' ? 'MEDIA_TOO_LARGE' : 'MEDIA_SIZE_UNAVAILABLE')
  }

  async function readSendable(uri: string): Promise<Uint8Array> {
    // The size is checked first because the whole file goes into memory next.
    await assertSize(uri)
    return ports.readBytes(uri)
  }

  // `enter` is told of each stage before it begins, so that a caller who catches a failure knows
  // where it happened.
  async function store(
    bytes: Uint8Array,
    { onProgress, signal }: Pick<MediaDetails, 'onProgress' | 'signal'>,
    enter: (stage: string) => void = () => {},
  ): Promise<MediaFrameRef> {
    enter('encrypt')
    const { ciphertext, ref } = sealForFrame(bytes)
    enter('presign')
    // The key is made from the hash in the reference, which exists only after sealing; so the
    // address can't be asked for any earlier.
    const url = await presignMedia(mediaKey(ref.sha256), 'put')
    enter('upload')
    await uploadCiphertext(url, ciphertext, onProgress, signal)
    // Reached only after the upload has succeeded: no frame gets a reference to something that
    // wasn't stored.
    return ref
  }

  /** A picture is sent without a preview rather than not at all. */
  async function addPreview(
    owner: string,
    ref: MediaFrameRef,
    bytes: Uint8Array,
    signal: AbortSignal | undefined,
  ): Promise<MediaFrameRef | undefined> {
    const sha256 = ref.sha256.slice(0, 12)
    let stage = 'save'
    let preview: MediaFrameRef | undefined
    try {
      // The preview is made from the cached copy, not from the bytes, so a failed save means no
      // preview either.
      const cached = await saveCachedImage(owner, ref, bytes)
      stage = 'resize'
      const small = await ports.imagePreviewBytes(cached)
      // `store` moves the stage on through encrypt, presign and upload. No progress is passed, as
      // the bar belongs to the picture itself.
      preview = await store(small, { signal }, (next) => {
        stage = next
      })
      stage = 'cache'
      // By now `preview` is set: if this save fails, the warning names the stage 'cache' and the
      // stored preview is still sent.
      await saveCachedImage(owner, preview, small)
    } catch (error) {
      const event = stage === 'save' ? 'sent_cache_failed' : 'preview_failed'
      console.warn(`[image] ${event}`, { sha256, stage, message: messageOf(error) })
    }
    return preview
  }

  return {
    async prepareImageFrame(uri: string, details: ImageDetails): Promise<string> {
      const { mime, owner, onProgress, signal } = details
      const bytes = await readSendable(uri)
      // Measured sides win over those in the details, which serve only when the host can't open
      // the picture.
      const { w, h } = (await ports.measureImage(bytes)) ?? details
      // The preview is still to come.
      const onUpload = owner ? (ratio: number) => onProgress?.(Math.min(0.99, ratio)) : onProgress
      const ref = await store(bytes, { onProgress: onUpload, signal })
      // `addPreview` swallows what it catches, so a cancelled send has to be ended here, before
      // the preview is begun.
      signal?.throwIfAborted()
      const thumbnail = owner ? await addPreview(owner, ref, bytes, signal) : undefined
      // Follows the attempt at a preview whether or not that worked. Without an owner the upload
      // reports its own end, as it isn't capped at 0.99.
      if (owner) onProgress?.(1)
      return frameMedia({
        ref,
        mediaType: 'image',
        mime: mime || 'image/jpeg',
        w: w || undefined,
        h: h || undefined,
        thumbnail,
      })
    },

    async prepareFileFrame(uri: string, details: FileDetails): Promise<string> {
      const { mime, name, caption, onProgress, signal } = details
      const maxBytes = FILE_TRANSFER_MAX_BYTES
      const chunks = await uploadMediaChunks(uri, { kind: 'file', maxBytes, onProgress, signal })
      const [ref] = chunks.refs
      // A file of one piece is sent as a plain `ref`; any other count keeps the whole manifest, so
      // three pieces give `fileChunks` with three refs.
      const source = chunks.refs.length === 1 ? { ref } : { fileChunks: chunks }
      return frameMedia({
        ...source,
        mediaType: 'file',
        mime: mime || 'application/octet-stream',
        name: name || '文件',
        caption: caption || undefined,
      })
    },

    async prepareVideoFrame(uri: string, details: VideoDetails): Promise<string> {
      const { mime, w, h, durationMs, onProgress, messageId, signal } = details
      let stage = 'size'
      let since = performance.now()
      const ms = () => Math.round(performance.now() - since)
      // Logs the stage that has just ended with its own time, then starts the clock for the next.
      // The order matters: `stage` must still hold the old name when the line is written.
      function enter(next: string): void {
        console.log('[media.video] stage_complete', { messageId, stage, ms: ms() })
        stage = next
        since = performance.now()
      }
      console.log('[media.video] prepare_start', { messageId })
      try {
        await assertSize(uri, VIDEO_MAX_BYTES)
        enter('cover')
        // The cover is checked against the port's default limit, not the one for videos.
        const cover = await readSendable(await ports.resolveVideoCover(uri))
        // Only the signal goes along, so that `onProgress` tells of the video's pieces and not of
        // its cover.
        const thumbnail = await store(cover, { signal })
        enter('chunks')
        const maxBytes = VIDEO_MAX_BYTES
        const frame: MediaFrame = {
          videoChunks: await uploadMediaChunks(uri, {
            kind: 'video',
            maxBytes,
            onProgress,
            signal,
          }),
          thumbnail,
          mediaType: 'video',
          mime: mime || 'video/mp4',
          durationMs,
          w: w || undefined,
          h: h || undefined,
        }
        // Closes the stage 'chunks' in the log; if `frameMedia` throws after this, the failure is
        // logged under 'ready'.
        enter('ready')
        return frameMedia(frame)
      } catch (error) {
        const message = messageOf(error)
        // The time covers the failed stage alone, not the whole preparation.
        console.warn('[media.video] prepare_failed', { messageId, stage, ms: ms(), message })
        throw error
      }
    },

    async prepareVoiceFrame(uri: string, details: VoiceDetails): Promise<string> {
      const { mime, durationMs } = details
      // A voice recording is one sealed object without pieces or preview, so its upload reports
      // straight to the caller's `onProgress`.
      return frameMedia({
        ref: await store(await readSendable(uri), details),
        mediaType: 'voice',
        mime: mime || 'audio/m4a',
        durationMs: durationMs || undefined,
      })
    },
  }
}
