/** What a message's text carries besides words. */
export { contentOf, type TextContent } from './content.ts'
export {
  type ChunkManifest,
  frameAlbum,
  frameMedia,
  isMediaPayload,
  type MediaFrame,
  type MediaFrameRef,
  type MediaItem,
  mediaFrameItems,
  mediaFrameReady,
  mediaItemReady,
  mediaItemSize,
  parseMedia,
  validFileChunks,
  validVideoChunks,
} from './media.ts'
export {
  itemPayload,
  type MediaItemSource,
  mediaItemKey,
  mediaItemRefs,
  mediaItemSource,
  mimeFromUri,
  singleMediaRef,
} from './media-items.ts'
export {
  ALBUM_DOWNLOAD_CONCURRENCY,
  ALBUM_UPLOAD_CONCURRENCY,
  FILE_MAX_BYTES,
  FILE_TRANSFER_MAX_BYTES,
  MEDIA_CHUNK_BYTES,
  SEAL_BYTES,
  THUMBNAIL_MAX_BYTES,
  VIDEO_MAX_BYTES,
} from './media-limits.ts'
export {
  type ContactCard,
  frameContactCard,
  frameInviteCard,
  frameReply,
  type InviteCard,
  parseContactCard,
  parseInviteCard,
  parseReaction,
  parseReply,
  type Quote,
} from './rich-text.ts'
