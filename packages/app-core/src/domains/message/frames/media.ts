/*
 * Reads and writes the text frames that carry media, and decides which of them can be shown or
 * fetched. `parseMedia` unpacks the JSON, checks the source and its pairing with `mediaType`, goes
 * through the album, and leaves out optional details that make no sense. `frameAlbum` and
 * `frameMedia` go the other way. Parsing asks a single object only for its shape, so a frame can
 * be read while its upload runs; `mediaFrameReady` asks the stricter question, whether others
 * could fetch everything.
 */
import { asList, asRecord, asText, type JsonRecord } from '../../../lib/index.ts'
import {
  FILE_TRANSFER_MAX_BYTES,
  MEDIA_CHUNK_BYTES,
  THUMBNAIL_MAX_BYTES,
  VIDEO_MAX_BYTES,
} from './media-limits.ts'
import { frame, isFramed, payloadOf } from './rich-text.ts'

/** A sealed object at the store. Key and nonce are base64. */
export interface MediaFrameRef {
  readonly ck: string
  readonly nonce: string
  /** Of what the store holds, in hex. */
  readonly sha256: string
  /** Of what was sealed. */
  readonly size: number
}

/** An object that travels in pieces, each of them sealed by itself. */
export interface ChunkManifest {
  readonly version: 2
  readonly size: number
  /**
   * The length of every piece but the last, which takes the rest.
   */
  readonly chunkSize: number
  readonly refs: readonly MediaFrameRef[]
}

/** Exactly one of the three sources is there. */
export interface MediaItem {
  readonly ref?: MediaFrameRef
  readonly videoChunks?: ChunkManifest
  readonly fileChunks?: ChunkManifest
  readonly mime: string
  readonly w?: number
  readonly h?: number
  readonly durationMs?: number
  readonly thumbnail?: MediaFrameRef
}

export interface MediaFrame extends MediaItem {
  /**
   * `isPaired` ties only two values to a source: `video` to `videoChunks` and `file` to
   * `fileChunks`.
   */
  readonly mediaType: string
  readonly name?: string
  readonly caption?: string
  /** The elements of an album, at least two. */
  readonly items?: readonly MediaItem[]
}

const VIDEO_MAX_PARTS = 128
/**
 * 100 MiB in pieces of 8 MiB are 12.5, so 13.
 */
const FILE_MAX_PARTS = Math.ceil(FILE_TRANSFER_MAX_BYTES / MEDIA_CHUNK_BYTES)

const SOURCES = ['ref', 'videoChunks', 'fileChunks'] as const

/**
 * Zero is refused, so `isManifest` never divides by a `chunkSize` of zero.
 */
const isSizeUpTo = (limit: number, value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= limit

/**
 * Looks at the shape alone and passes over `size`: whoever counts with that has to check it first,
 * as `mediaItemSize` does.
 */
const isRef = (value: unknown): value is MediaFrameRef => {
  const { ck, nonce, sha256 } = asRecord(value)
  return [ck, nonce, sha256].every((text) => typeof text === 'string')
}

/**
 * In base64, 43 characters and `=` are 32 bytes, and 32 characters are 24 bytes.
 */
const isWholeRef = ({ ck, nonce, sha256 }: MediaFrameRef): boolean =>
  /^[0-9a-f]{64}$/i.test(sha256) &&
  /^[A-Za-z0-9+/]{43}=$/.test(ck) &&
  /^[A-Za-z0-9+/]{32}$/.test(nonce)

function isManifest(value: unknown, maxBytes: number, maxParts: number): value is ChunkManifest {
  const { version, size, chunkSize, refs } = asRecord(value)
  // The number of pieces is limited before any of them is looked at.
  if (version !== 2 || !Array.isArray(refs) || refs.length > maxParts) return false
  if (!isSizeUpTo(maxBytes, size) || !isSizeUpTo(MEDIA_CHUNK_BYTES, chunkSize)) {
    return false
  }
  // Sizes have to add up exactly. 9 MiB in pieces of 8 MiB need two references, of 8 MiB and 1
  // MiB; one byte more in the second refuses the whole manifest.
  return (
    refs.length === Math.ceil(size / chunkSize) &&
    refs.every(
      (ref, i) =>
        isRef(ref) && isWholeRef(ref) && ref.size === Math.min(chunkSize, size - i * chunkSize),
    )
  )
}

export const validVideoChunks = (value: unknown): value is ChunkManifest =>
  isManifest(value, VIDEO_MAX_BYTES, VIDEO_MAX_PARTS)

/**
 * A video may come in smaller pieces, but a file has one fixed piece size.
 */
export const validFileChunks = (value: unknown): value is ChunkManifest =>
  isManifest(value, FILE_TRANSFER_MAX_BYTES, FILE_MAX_PARTS) &&
  value.chunkSize === MEDIA_CHUNK_BYTES

const isChunked = (item: JsonRecord): boolean =>
  item.videoChunks !== undefined || item.fileChunks !== undefined

type SoundItem = JsonRecord & MediaItem

/** `null` is a source too, and none that is valid. */
function isItem(item: JsonRecord): item is SoundItem {
  const { mime, ref, videoChunks, fileChunks } = item
  if (typeof mime !== 'string') return false
  if (SOURCES.filter((source) => item[source] !== undefined).length !== 1) return false
  if (fileChunks !== undefined) return validFileChunks(fileChunks)
  if (videoChunks !== undefined) return mime.startsWith('video/') && validVideoChunks(videoChunks)
  return isRef(ref)
}

/**
 * Separate from `isItem`, because `mediaType` belongs to the frame and the elements of an album
 * are typed without one.
 */
const isPaired = ({ mediaType, videoChunks, fileChunks }: JsonRecord): boolean =>
  (videoChunks === undefined || mediaType === 'video') &&
  (fileChunks === undefined || mediaType === 'file')

const textOrNothing = (value: unknown) => (typeof value === 'string' ? value : undefined)
const numberOrNothing = (value: unknown) => (typeof value === 'number' ? value : undefined)

function soundThumbnail({ thumbnail }: JsonRecord): MediaFrameRef | undefined {
  if (isRef(thumbnail) && isSizeUpTo(THUMBNAIL_MAX_BYTES, thumbnail.size)) return thumbnail
  // A bad preview costs only the preview: the frame is still taken.
  if (thumbnail) console.warn('[media-frame] 忽略无效媒体预览引用')
}

/**
 * Fractions pass. NaN, negative numbers and infinity do not, nor does 1e300, which is above the
 * largest safe integer.
 */
const measureOrNothing = (value: unknown) =>
  typeof value === 'number' && value >= 0 && value <= Number.MAX_SAFE_INTEGER ? value : undefined

/** The sender chooses the type of every field: an optional one that says nothing is left out. */
const withSoundDetails = (item: SoundItem): SoundItem => ({
  ...item,
  w: measureOrNothing(item.w),
  h: measureOrNothing(item.h),
  durationMs: measureOrNothing(item.durationMs),
  thumbnail: soundThumbnail(item),
})

/** What identifies a source, in one text. */
function sourceKey(item: JsonRecord): string {
  // A single object has no `refs`, so its `ref` becomes a list of one below.
  const { version, size, chunkSize, refs } = asRecord(item.videoChunks ?? item.fileChunks)
  const all = asList(refs ?? [item.ref]).map((value) => {
    // Named fields in a fixed order: neither the order in which a sender wrote them nor any extra
    // field changes the key.
    const { sha256, ck, nonce, size: part } = asRecord(value)
    return [sha256, ck, nonce, numberOrNothing(part)]
  })
  const kind = SOURCES.find((source) => item[source] !== undefined)
  return JSON.stringify([kind, item.mime, version, size, chunkSize, all])
}

/** Undefined where the album is none that anybody may take apart. */
function soundItems(frame: SoundItem): SoundItem[] | undefined {
  const items = asList(frame.items).map(asRecord)
  // One bad element in pieces refuses the whole album, while a bad single object is merely dropped
  // further down.
  const isMixedUp = (item: JsonRecord) =>
    isChunked(item) &&
    (!isItem(item) || (item.fileChunks !== undefined && frame.mediaType !== 'file'))
  if (items.some(isMixedUp)) return
  // As soon as anything is in pieces, the first element must have the same source as the frame.
  // With a frame for A, the list A, B passes and B, A does not.
  if ([frame, ...items].some(isChunked)) {
    const [first] = items
    if (!first || !isItem(first) || sourceKey(first) !== sourceKey(frame)) return
  }
  const sound = items.filter(isItem).map(withSoundDetails)
  const dropped = items.length - sound.length
  if (dropped > 0) console.warn(`[media-frame] 相册里有坏帧被丢弃:${dropped} 张`)
  return sound
}

export const isMediaPayload = (text: string): boolean => isFramed('media', text)

/** Null for other texts, and for frames that could not be shown. */
export function parseMedia(text: string): MediaFrame | null {
  if (!isMediaPayload(text)) return null
  const payload = payloadOf('media', text)
  if (payload === undefined) {
    console.warn('[media-frame] parse_failed', { code: 'ERR_MEDIA_FRAME' })
    return null
  }
  const frame = asRecord(payload)
  if (!isItem(frame) || !isPaired(frame)) return null
  // An empty list and undefined differ here: a frame without `items` goes on as a single one, but
  // an album that `soundItems` refuses makes the whole frame null.
  const items = frame.items ? soundItems(frame) : []
  if (!items) return null
  // The spread has to come first: the keys after it replace what the sender wrote under the same
  // names.
  return {
    ...withSoundDetails(frame),
    mediaType: asText(frame.mediaType),
    name: textOrNothing(frame.name),
    caption: textOrNothing(frame.caption),
    items: items.length > 1 ? items : undefined,
  }
}

/** An album's elements, or the frame as its own only one. */
export function mediaFrameItems(frame: MediaFrame): readonly MediaItem[] {
  if (frame.items?.length) return frame.items
  const { ref, videoChunks, fileChunks, mime, w, h, durationMs, thumbnail } = frame
  return [{ ref, videoChunks, fileChunks, mime, w, h, durationMs, thumbnail }]
}

/**
 * Zero where the size is no number, which `isRef` lets through.
 */
export const mediaItemSize = ({ ref, videoChunks, fileChunks }: MediaItem): number =>
  numberOrNothing((videoChunks ?? fileChunks ?? ref)?.size) ?? 0

export const frameMedia = (media: MediaFrame): string => frame('media', { ...media })

/** A frame stands for its first element, so that a single picture needs no list. */
export function frameAlbum(
  mediaType: string,
  items: readonly MediaItem[],
  caption?: string,
): string {
  const [first] = items
  if (!first) throw new Error('frameAlbum: items 为空')
  // Named one by one, so a new field of `MediaItem` is lost in the frame until it is added here;
  // `mediaFrameItems` has such a list too.
  const { ref, videoChunks, fileChunks, mime, w, h, durationMs, thumbnail } = first
  return frameMedia({
    ref,
    videoChunks,
    fileChunks,
    mediaType,
    mime,
    w,
    h,
    durationMs,
    thumbnail,
    items: items.length > 1 ? items : undefined,
    caption: caption || undefined,
  })
}

/**
 * Pieces need no further look, because `isManifest` takes only whole references. A single object
 * is checked here, since `isItem` asks just for its shape.
 */
const isUploaded = ({ ref }: MediaItem): boolean =>
  !ref || ([ref.ck, ref.nonce, ref.sha256].every(Boolean) && isCount(ref.size))

/**
 * Zero passes here, unlike in `isSizeUpTo`.
 */
const isCount = (value: number): boolean => Number.isSafeInteger(value) && value >= 0

/** Whether others can fetch it. */
export function mediaItemReady(item: MediaItem): boolean {
  const record = { ...item }
  return isItem(record) && isUploaded(record)
}

/** While an upload runs, the frame names nothing that others could fetch. */
export function mediaFrameReady(frame: MediaFrame): boolean {
  const items = mediaFrameItems(frame).map((item): JsonRecord & MediaItem => ({ ...item }))
  // The frame comes first and its elements follow, so `all[0]` is the frame and `items[0]` the
  // first element. A single one that is not uploaded makes the whole frame not ready. Without an
  // album, `items[0]` repeats the frame's own source, and the last comparison holds by itself.
  const all = [{ ...frame }, ...items]
  return (
    all.every((item) => isItem(item) && isUploaded(item)) &&
    isPaired(all[0]) &&
    items.every(({ fileChunks }) => !fileChunks || frame.mediaType === 'file') &&
    (!all.some(isChunked) || sourceKey(items[0]) === sourceKey(all[0]))
  )
}
