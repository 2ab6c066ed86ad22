/** Puts the files onto an account's messages. */
export { type AttachmentFiles, createAccountAttachments } from './account-attachments.ts'
export { createAccountMedia } from './account-media.ts'
