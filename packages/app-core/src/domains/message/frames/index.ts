/** What a message's text carries besides words. */
export {
  type ChunkManifest,
  isMediaPayload,
  type MediaFrame,
  type MediaFrameRef,
  type MediaItem,
  mediaFrameItems,
  mediaFrameReady,
  mediaItemSize,
  parseMedia,
} from './media.ts'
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
