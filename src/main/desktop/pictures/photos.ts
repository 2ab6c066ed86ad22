import { CodeError } from '@quorl/platform-desktop/lib'
import { type ImageSize, isJpeg, isPng, isWebP, openPicture } from './pictures.ts'

async function openPhoto(bytes: Uint8Array) {
  if (!isPng(bytes) && !isJpeg(bytes) && !isWebP(bytes)) throw new CodeError('ERR_PREVIEW_FAILED')
  try {
    return await openPicture(bytes)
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
  try {
    return await picture
      .resize(side, side, { fit: 'inside', withoutEnlargement: true })
      .flatten({ background: 'white' })
      .jpeg({ quality })
      .toBuffer()
  } catch (cause) {
    throw new CodeError('ERR_PREVIEW_FAILED', { cause })
  }
}
