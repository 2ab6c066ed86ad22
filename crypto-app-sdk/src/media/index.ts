/** Sealing that needs no session: media objects, and what the account stores for itself. */
export { deriveRemarkKey, openRemark, sealRemark } from './account-data.ts'
export { MEDIA_MAX_BYTES, type MediaRef, openMedia, sealMedia } from './media.ts'
