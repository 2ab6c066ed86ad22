/*
 * Tells where the bytes of a media item lie and what type a file name suggests. An item names one
 * sealed object or a manifest of pieces; `mediaItemSource` turns that into a tagged source, on
 * which the list of objects to fetch and the key for equal bytes are built. These throw unless
 * exactly one source is there, while `itemPayload` only picks and checks nothing.
 */
import type { ChunkManifest, MediaFrameRef, MediaItem } from './media.ts'

export type MediaItemSource =
  | { readonly kind: 'single'; readonly ref: MediaFrameRef }
  | { readonly kind: 'file-chunks' | 'video-chunks'; readonly chunks: ChunkManifest }

type Sources = Pick<MediaItem, 'ref' | 'videoChunks' | 'fileChunks'>

export function mediaItemSource({ ref, videoChunks, fileChunks }: Sources): MediaItemSource {
  // All are collected before one is taken, so that an item with two sources is refused like one
  // with none.
  const sources: MediaItemSource[] = []
  if (ref) sources.push({ kind: 'single', ref })
  if (fileChunks) sources.push({ kind: 'file-chunks', chunks: fileChunks })
  if (videoChunks) sources.push({ kind: 'video-chunks', chunks: videoChunks })
  const [source] = sources
  if (!source || sources.length > 1) throw new Error('MEDIA_EXPECTED_ONE_SOURCE')
  return source
}

/** What has to be fetched, in its order. */
export function mediaItemRefs(item: Sources): readonly MediaFrameRef[] {
  const source = mediaItemSource(item)
  return source.kind === 'single' ? [source.ref] : source.chunks.refs
}

export function singleMediaRef(item: Sources): MediaFrameRef {
  const source = mediaItemSource(item)
  if (source.kind !== 'single') throw new Error('MEDIA_EXPECTED_SINGLE_OBJECT')
  return source.ref
}

/** The same for two items of the same sealed bytes. */
export function mediaItemKey(item: Sources): string {
  const key = mediaItemRefs(item)
    .map(({ sha256 }) => sha256)
    .join(':')
  // The prefix keeps a file apart from a video whose pieces have the same hashes.
  return item.fileChunks ? `file:${key}` : key
}

/** An item's source, and nothing else of it. */
export function itemPayload({ ref, videoChunks, fileChunks }: Sources): Sources {
  if (fileChunks) return { fileChunks }
  return videoChunks ? { videoChunks } : { ref }
}

const MIMES: Readonly<Record<string, string>> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  heic: 'image/heic',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  m4v: 'video/x-m4v',
  m4a: 'audio/m4a',
  aac: 'audio/aac',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  pdf: 'application/pdf',
}

export function mimeFromUri(uri: string): string {
  const [path = ''] = uri.split('?')
  // Without a dot, `lastIndexOf` gives -1 and the whole path counts as the ending.
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase()
  // A plain lookup would also find inherited names such as `constructor`.
  return Object.hasOwn(MIMES, extension) ? MIMES[extension] : 'application/octet-stream'
}
