/** The files of what an account sends and receives. */
export type {
  AttachmentMedia,
  MediaKind,
  MediaThumbnail,
  SendSource,
} from './attachment-media.ts'
