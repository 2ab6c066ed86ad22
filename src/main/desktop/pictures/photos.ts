import { createSerialQueue } from '@quorl/app-core/lib'
import { CodeError } from '@quorl/platform-desktop/lib'
import type { Sharp } from 'sharp'
import { MOST_PIXELS, PREVIEW_SIDE } from './page-decoder.ts'
import { type ImageSize, isJpeg, isPng, isWebP, ofStranger, openPicture } from './pictures.ts'
import { hasSingleScan } from './scans.ts'

/** Phones make photos of 200 megapixels, which can be drawn small without being unfolded whole. */
const MOST_PHOTO_PIXELS = 250_000_000
/** Twice the side of a picture in a chat, for dense screens. */
const TILE_SIDE = 520
/** More than a screen has. */
const VIEWER_SIDE = 4096
/** Decoded side by side, pictures above this would fill the memory and hold up every file. */
const LARGE_PIXELS = 4_000_000
/** What a page draws by the hundred without being slowed down. */
const LIGHT = { bytes: 256 * 1024, side: 1024 }

const oneByOne = createSerialQueue()

async function openPhoto(bytes: Uint8Array) {
  if (!isPng(bytes) && !isJpeg(bytes) && !isWebP(bytes)) throw new CodeError('ERR_PREVIEW_FAILED')
  const mostPixels = isJpeg(bytes) && hasSingleScan(bytes) ? MOST_PHOTO_PIXELS : MOST_PIXELS
  try {
    return await openPicture(bytes, mostPixels)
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
  const small = picture.resize(TILE_SIDE, TILE_SIDE, { fit: 'inside', withoutEnlargement: true })
  const tile = () => ofStranger(() => finished(small))
  return width * height > LARGE_PIXELS ? oneByOne(tile) : tile()
}

export interface ImageProbe extends ImageSize {
  /** A PNG. */
  readonly thumbnail: Uint8Array
}

/** Proves that a page can show the whole picture, besides making a small one. */
export async function photoPreview(bytes: Uint8Array): Promise<ImageProbe> {
  const { width, height, picture } = await openPhoto(bytes)
  if (width * height > MOST_PIXELS) throw new CodeError('ERR_PREVIEW_FAILED')
  // A long drawing keeps its width, but not without end.
  const size = [PREVIEW_SIDE, 8 * PREVIEW_SIDE] as const
  const small = picture.resize(...size, { fit: 'inside', withoutEnlargement: true }).png()
  return { width, height, thumbnail: await finished(small) }
}

/** A photo as a page can take it at once, where its file is too large for that. */
export async function viewerPicture(bytes: Uint8Array): Promise<Uint8Array> {
  const { picture } = await openPhoto(bytes)
  const shown = picture
    .resize(VIEWER_SIDE, VIEWER_SIDE, { fit: 'inside', withoutEnlargement: true })
    .webp({ quality: 90, effort: 1 })
  return ofStranger(() => finished(shown))
}
