/** The files of what an account sends and receives. */
export {
  type AttachmentFiles,
  createAccountAttachments,
  removeAttachments,
} from './account-attachments.ts'
export type { AttachmentMedia } from './attachment-media.ts'
export type { MediaKind, ObtainOptions } from './receiving.ts'
export type { SendSource } from './sending.ts'
export type { MediaThumbnail } from './thumbnails.ts'
