import {
  type ChatMessage,
  type MediaItem,
  mediaFrameItems,
  mediaFrameReady,
  mediaItemSize,
} from '@quorl/app-core/domains/message'
import { voiceExtFromMime } from '@quorl/app-core/lib'
import type { MediaKind } from '../../../account/attachments/index.ts'
import type { MessageName } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { displayFileName, messageContent, type ThreadPorts } from '../../chat/index.ts'

/** One file of a message. */
export interface MediaAsset {
  /** The message's name, a slash, and the file's place in the message. */
  readonly id: string
  readonly item: MediaItem
  readonly kind: MediaKind
  readonly name: string
  readonly bytes: number
  /** Where the own file lies that is or was sent. */
  readonly uri?: string
}

/** With its message, as that was when somebody asked for the file. */
export interface MessageAsset extends MediaAsset {
  readonly message: MessageName
  readonly row: ChatMessage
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

const uriAt = ({ pendingMediaUris, mediaUris, mediaUri }: ChatMessage, index: number) =>
  pendingMediaUris?.[index] ?? mediaUris?.[index] ?? (index === 0 ? mediaUri : undefined)

export function assetsIn(row: ChatMessage, message: MessageName, frame: Frame): MediaAsset[] {
  const { mediaType, items, name } = frame
  return mediaFrameItems(frame).map((item, index) => {
    const { mime } = item
    const kind = !items?.length ? mediaType : mime.startsWith('video/') ? 'video' : 'image'
    const shown = { id: `${message}/${index}`, name: chatAssetName(kind, mime, name) }
    return { ...shown, item, kind, bytes: mediaItemSize(item), uri: uriAt(row, index) }
  })
}

/** Rows never change, and every key press asks for theirs. */
const known = new WeakMap<
  ChatMessage,
  { readonly message: MessageName; readonly assets: readonly MediaAsset[] }
>()

/** The files of a message that can be opened: once they are stored, and the own ones from the start. */
export function assetsOf(row: ChatMessage, message: MessageName): readonly MediaAsset[] {
  const earlier = known.get(row)
  if (earlier?.message === message) return earlier.assets
  const { media } = row.undecryptable ? {} : messageContent(row)
  const isThere = media && (row.pendingMediaUris !== undefined || mediaFrameReady(media))
  const assets = isThere ? assetsIn(row, message, media) : []
  known.set(row, { message, assets })
  return assets
}

/** Fails where its message is gone. */
export function findAsset(
  { data, getMessage }: Pick<ThreadPorts, 'data' | 'getMessage'>,
  assetId: string,
): MessageAsset {
  const slash = assetId.lastIndexOf('/')
  const row = getMessage(assetId.slice(0, Math.max(0, slash)))
  const message = data.messageNames.shownAs(row.id)
  const id = message + assetId.slice(slash)
  const asset = assetsOf(row, message).find((each) => each.id === id)
  if (asset) return { ...asset, message, row }
  throw new DesktopSessionError('ERR_MESSAGE_NOT_FOUND')
}
