/** The files of what an account sends and receives. */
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
