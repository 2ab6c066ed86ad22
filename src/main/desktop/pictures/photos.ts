import { CodeError } from '@quorl/platform-desktop/lib'
import type { Sharp } from 'sharp'
import { type ImageSize, isJpeg, isPng, isWebP, openPicture } from './pictures.ts'

/** Twice the side of a picture in a chat, for dense screens. */
const TILE_SIDE = 520
/** What a page draws by the hundred without being slowed down. */
const LIGHT = { bytes: 256 * 1024, side: 1024 }

async function openPhoto(bytes: Uint8Array) {
  if (!isPng(bytes) && !isJpeg(bytes) && !isWebP(bytes)) throw new CodeError('ERR_PREVIEW_FAILED')
  try {
    return await openPicture(bytes)
  } catch (cause) {
    throw new CodeError('ERR_PREVIEW_FAILED', { cause })
  }
}

async function finished(picture: Sharp): Promise<Uint8Array> {
  try {
    return await picture.toBuffer()
  } catch (cause) {
    throw new CodeError('ERR_PREVIEW_FAILED', { cause })
  }
}

/**
 * The upright size of a JPEG, PNG or WebP, by its header alone. Fails for everything else, whatever
 * its sender calls it, and for what would fill the memory of whoever draws it.
 */
export async function photoSize(bytes: Uint8Array): Promise<ImageSize> {
  const { width, height } = await openPhoto(bytes)
  return { width, height }
}

/** An upright JPEG that fits into a square of this side. What was transparent is white. */
export async function smallJpeg(
  bytes: Uint8Array,
  side: number,
  quality: number,
): Promise<Uint8Array> {
  const { picture } = await openPhoto(bytes)
  return finished(
    picture
      .resize(side, side, { fit: 'inside', withoutEnlargement: true })
      .flatten({ background: 'white' })
      .jpeg({ quality }),
  )
}

/** What a chat shows of a photo, in the same format: itself, unless that would be a burden. */
export async function tilePicture(bytes: Uint8Array): Promise<Uint8Array> {
  const { width, height, picture } = await openPhoto(bytes)
  if (bytes.length <= LIGHT.bytes && Math.max(width, height) <= LIGHT.side) return bytes
  return finished(picture.resize(TILE_SIDE, TILE_SIDE, { fit: 'inside', withoutEnlargement: true }))
}
