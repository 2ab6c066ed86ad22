import {
  type FileSnapshot,
  type FileStore,
  inspectMedia,
  type MediaInfo,
} from '@quorl/platform-desktop/files'
import type { ChatFileAsset } from '../../../../bridge/chat/index.ts'
import type { ChatFileScope } from './grants.ts'
import type { MediaResource } from './resources.ts'

/** `failed` marks a film whose structure is damaged: only a player can tell what it is. */
export type MediaFormat = MediaInfo & { readonly failed?: true }

export interface ChatFileEntry {
  readonly scope: ChatFileScope
  readonly snapshot: FileSnapshot
  readonly asset: ChatFileAsset
  readonly format: MediaFormat
  /** A PNG. */
  readonly thumbnail?: Uint8Array
  /** A selection and each lease that holds it. The copy goes with the last one. */
  references: number
}

const DAMAGED: MediaFormat = { kind: 'video', mime: 'video/mp4', supported: true, failed: true }

export function formatOf(
  bytes: Uint8Array,
  event: string,
  reportCodecs?: (codecs: readonly string[]) => void,
): MediaFormat {
  try {
    return inspectMedia(bytes, reportCodecs)
  } catch {
    console.warn(`[desktop-files] ${event}`, { code: 'ERR_PREVIEW_FAILED' })
    return DAMAGED
  }
}

/** The file itself, a range at a time. */
export const fileResource = (
  store: Pick<FileStore, 'read'>,
  scope: ChatFileScope,
  snapshot: FileSnapshot,
  mime: string,
): MediaResource => ({
  scope,
  mime,
  size: snapshot.size,
  source: snapshot,
  read: (start, end) => store.read(snapshot, start, end),
})

/** A picture that was made of the file. */
export const pictureResource = (
  scope: ChatFileScope,
  snapshot: FileSnapshot,
  mime: string,
  picture: Uint8Array,
): MediaResource => ({
  scope,
  mime,
  size: picture.length,
  source: snapshot,
  read: async (start, end) => picture.subarray(start, end),
})
