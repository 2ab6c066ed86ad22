import type { ChatMessage, MediaItem } from '@quorl/app-core/domains/message'
import type {
  MediaSenderPorts,
  MediaSizeInspector,
  OnProgress,
  PendingSources,
} from '@quorl/app-core/domains/message/media'
import type { ChatFileAsset } from '../../../bridge/chat/index.ts'
import type { AccountTransferWork } from '../pipeline/index.ts'

export type MediaKind = 'image' | 'video' | 'voice' | 'file'

/** A small picture of a message's item. Two with the same name are the same picture. */
export interface MediaThumbnail {
  readonly name: string
  readonly mime: string
  /** Downloads it where nothing local shows the item. */
  read(): Promise<Uint8Array>
}

/** A chosen file that may be sent, and, of a video, a PNG of what it shows. */
export interface SendSource {
  readonly path: string
  readonly thumbnail?: Uint8Array
}

/**
 * The files of what an account sends and receives, in a folder of its own. Rows name them by URIs:
 * those of sources that are on their way begin with "pending-media/".
 */
export interface AttachmentMedia {
  readonly work: AccountTransferWork

  /** Where an item lies that was sent or downloaded. Undefined for one that has to be obtained. */
  cachedPath(item: MediaItem, kind: MediaKind): string | undefined
  /** Gives the path once the item is there. */
  obtain(
    item: MediaItem,
    kind: MediaKind,
    options?: { readonly signal?: AbortSignal; readonly onProgress?: OnProgress },
  ): Promise<string>
  thumbnail(
    item: MediaItem,
    uri: string | undefined,
    isVideo: boolean,
    signal?: AbortSignal,
  ): MediaThumbnail | undefined

  /** Takes a chosen file over for sending, without a copy where that is possible. Gives its URI. */
  stage(asset: Pick<ChatFileAsset, 'id' | 'bytes' | 'sendAs'>, source: SendSource): Promise<string>
  /** Removes staged files. Other URIs are left alone. */
  discard(uris: readonly string[]): Promise<void>

  /** With these, `createMediaSender` makes frames. Whoever calls it runs it as tracked work. */
  readonly sender: MediaSenderPorts
  readonly sizes: MediaSizeInspector
  readonly pendingSources: PendingSources
  /** What a picture's row has to remember, so that it can be sent again after a restart. */
  pendingImageSources(message: ChatMessage): readonly string[] | undefined
  /** Stores sealed bytes at an address that the caller got for them. */
  uploadCiphertext(url: string, bytes: Uint8Array, onProgress?: OnProgress): Promise<void>

  /** Ends all that is under way. Nothing can be begun any more. */
  close(): void
}
