/** Opens pictures that strangers have sent. */
export type { DecoderPage } from './page-decoder.ts'
export { photoSize, smallJpeg, tilePicture } from './photos.ts'
export { avatarForPage, avatarPreviewPng, type ImageSize, measureAvatar } from './pictures.ts'
