/** Opens pictures, whoever made them, in processes that can do no harm. */
import { createDecoder, type PictureFile } from './decoder.ts'

export interface ImageSize {
  readonly width: number
  readonly height: number
}

export interface ImageProbe extends ImageSize {
  /** A PNG. */
  readonly thumbnail: Uint8Array
}

/** Whose picture it is. */
type AvatarKind = 'user' | 'group'

const CHOSEN = { mostAtOnce: 4, mostMs: [5_000, 30_000] } as const
const openOwnAvatar = createDecoder({ ...CHOSEN, code: 'ERR_AVATAR_IMAGE' })
const openChosen = createDecoder({ ...CHOSEN, code: 'ERR_PREVIEW_FAILED' })

// These come by themselves, from strangers too.
const mostMs = [1_000, 6_000] as const
const avatarDecoder = (mostAtOnce: number) =>
  createDecoder({
    code: 'ERR_AVATAR_IMAGE',
    leftAloneCode: 'ERR_AVATAR_LEFT_ALONE',
    mostAtOnce,
    mostMs,
  })
/** One stranger can make hundreds of groups: nobody else's picture waits for theirs. */
const openNewAvatar = { user: avatarDecoder(2), group: avatarDecoder(1) }
/** Nor does what was measured before wait for what is new. */
const openKnownAvatar = { user: avatarDecoder(2), group: avatarDecoder(2) }
const openPhoto = createDecoder({
  code: 'ERR_PREVIEW_FAILED',
  leftAloneCode: 'ERR_PREVIEW_FAILED',
  mostAtOnce: 4,
  mostMs,
})

/** Fails for what cannot be shown, also where only the end of the file is missing. */
export async function measureAvatar(
  file: PictureFile,
  kind: AvatarKind = 'user',
): Promise<ImageSize> {
  const { width, height } = await openNewAvatar[kind](file, { task: 'avatarPreview' })
  return { width, height }
}

/** The picture as the program's own page gets it. */
export async function avatarForPage(
  file: PictureFile,
  kind: AvatarKind = 'user',
): Promise<{ readonly type: 'image/png' | 'image/webp'; readonly body: Uint8Array }> {
  const { picture, isDrawn } = await openKnownAvatar[kind](file, { task: 'avatarForPage' })
  return { type: isDrawn ? 'image/png' : 'image/webp', body: picture }
}

/** A PNG that fits into a small square. Small photos keep their size. */
export const avatarPreviewPng = async (file: PictureFile): Promise<Uint8Array> =>
  (await openOwnAvatar(file, { task: 'avatarPreview' })).picture

/** The middle of a PNG, JPEG or WebP at its full size, as a PNG. */
export const squareAvatarPng = async (file: PictureFile): Promise<Uint8Array> =>
  (await openOwnAvatar(file, { task: 'squareAvatar' })).picture

/** What a chat shows of a photo, in the same format. */
export const tilePicture = async (file: PictureFile): Promise<Uint8Array> =>
  (await openPhoto(file, { task: 'tile' })).picture

/**
 * The upright size of a JPEG, PNG or WebP, by its header alone. Fails for everything else, whatever
 * its sender calls it, and for what would fill the memory of whoever draws it.
 */
export async function photoSize(file: PictureFile): Promise<ImageSize> {
  const { width, height } = await openChosen(file, { task: 'photoSize' })
  return { width, height }
}

/** An upright JPEG that fits into a square of this side. What was transparent is white. */
export const smallJpeg = async (
  file: PictureFile,
  side: number,
  quality: number,
): Promise<Uint8Array> => (await openChosen(file, { task: 'smallJpeg', side, quality })).picture

/** Proves that a page can show the whole picture, besides making a small one. */
export async function photoPreview(file: PictureFile): Promise<ImageProbe> {
  const { width, height, picture } = await openChosen(file, { task: 'photoPreview' })
  return { width, height, thumbnail: picture }
}

/** A photo as a page can take it at once, where its file is too large for that. */
export const viewerPicture = async (file: PictureFile): Promise<Uint8Array> =>
  (await openChosen(file, { task: 'viewerPicture' })).picture
