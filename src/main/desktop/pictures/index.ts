/** Opens pictures that strangers have sent. */
export type { DecoderPage } from './page-decoder.ts'
export {
  type ImageProbe,
  photoPreview,
  photoSize,
  smallJpeg,
  tilePicture,
  viewerPicture,
} from './photos.ts'
export {
  avatarForPage,
  avatarPreviewPng,
  type ImageSize,
  measureAvatar,
  squareAvatarPng,
} from './pictures.ts'
