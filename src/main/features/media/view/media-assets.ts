import {
  type ChatMessage,
  type MediaItem,
  mediaFrameItems,
  mediaFrameReady,
  mediaItemSize,
} from '@quorl/app-core/domains/message'
import { voiceExtFromMime } from '@quorl/app-core/lib'
import type { MediaKind } from '../../../account/attachments/index.ts'
import { displayFileName, messageContent } from '../../chat/index.ts'

/** One file of a message. */
export interface MediaAsset {
  /** The message's id, a slash, and the file's place in the message. */
  readonly id: string
  readonly item: MediaItem
  readonly kind: MediaKind
  readonly name: string
  readonly bytes: number
}

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/heic': '.heic',
  'video/mp4': '.mp4',
  'video/quicktime': '.mov',
  'video/webm': '.webm',
}

/** What its sender called it, if that can be a file's name. */
export function chatAssetName(kind: MediaKind, mime: string, name?: string): string {
  const known = Object.hasOwn(EXTENSIONS, mime) ? EXTENSIONS[mime] : ''
  return displayFileName(name) ?? `${kind}${kind === 'voice' ? voiceExtFromMime(mime) : known}`
}

export const isVisual = ({ kind }: Pick<MediaAsset, 'kind'>): boolean =>
  kind === 'image' || kind === 'video'

type Frame = NonNullable<ReturnType<typeof messageContent>['media']>

export function assetsIn(id: string, frame: Frame): MediaAsset[] {
  const { mediaType, items, name } = frame
  return mediaFrameItems(frame).map((item, index) => {
    const { mime } = item
    const kind = !items?.length ? mediaType : mime.startsWith('video/') ? 'video' : 'image'
    const bytes = mediaItemSize(item)
    return { id: `${id}/${index}`, item, kind, name: chatAssetName(kind, mime, name), bytes }
  })
}

/** Rows never change, and every key press asks for theirs. */
const known = new WeakMap<ChatMessage, readonly MediaAsset[]>()

/** The files of a message that can be fetched: none while it is still being uploaded. */
export function assetsOf(row: ChatMessage): readonly MediaAsset[] {
  const earlier = known.get(row)
  if (earlier) return earlier
  const { media } = row.undecryptable ? {} : messageContent(row)
  const assets = media && mediaFrameReady(media) ? assetsIn(row.id, media) : []
  known.set(row, assets)
  return assets
}
