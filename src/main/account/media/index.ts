/** Sending pictures, films and files. */
export { type AttachmentFiles, createAccountAttachments } from './account-attachments.ts'
export { createAccountMedia } from './account-media.ts'
