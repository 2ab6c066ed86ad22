/** The files of what an account sends and receives, and the messages that they leave with. */
export { type AttachmentFiles, createAccountAttachments } from './account-attachments.ts'
export { createAccountMedia } from './account-media.ts'
export {
  type AttachmentMedia,
  type AttachmentMediaPorts,
  createAttachmentMedia,
  removeAttachments,
} from './attachment-media.ts'
export type { MediaKind, ObtainOptions } from './receiving.ts'
export type { SendSource } from './sending.ts'
export type { MediaThumbnail } from './thumbnails.ts'
export { type AccountTransferWork, createAccountTransferWork } from './transfer-work.ts'
