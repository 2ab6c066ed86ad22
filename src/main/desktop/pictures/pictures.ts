import { createSlots } from '@quorl/app-core/lib'
import { CodeError } from '@quorl/platform-desktop/lib'
import type { Sharp } from 'sharp'
import { isEndlessWebP, withoutPackedTexts } from './chunks.ts'
import { type DecoderPage, decodeAvatar, MOST_PIXELS, PREVIEW_SIDE } from './page-decoder.ts'
import { isEndlessJpeg } from './scans.ts'

/** A larger picture is shown small: at its full size it could be too much for the page. */
const MOST_SIDE = 2048

export interface ImageSize {
  readonly width: number
  readonly height: number
}

interface NativePicture extends ImageSize {
  readonly picture: Sharp
}

const startsWith = (bytes: Uint8Array, ...start: number[]) =>
  start.every((byte, index) => bytes[index] === byte)

export const isPng = (bytes: Uint8Array) => startsWith(bytes, 0x89, 0x50, 0x4e, 0x47)
export const isJpeg = (bytes: Uint8Array) => startsWith(bytes, 0xff, 0xd8, 0xff)
export const isWebP = (bytes: Uint8Array): boolean =>
  startsWith(bytes, 0x52, 0x49, 0x46, 0x46) && startsWith(bytes.subarray(8), 0x57, 0x45, 0x42, 0x50)

/** Some small files would keep whoever opens them busy for minutes. */
function assertBrief(bytes: Uint8Array): void {
  const isEndless = isJpeg(bytes) ? isEndlessJpeg(bytes) : isWebP(bytes) && isEndlessWebP(bytes)
  if (isEndless) throw new CodeError('ERR_AVATAR_IMAGE')
}

/** Undefined for all but PNG and JPEG: whatever else the library can open stays closed to strangers. */
async function openNative(bytes: Uint8Array): Promise<NativePicture | undefined> {
  if (isPng(bytes) || isJpeg(bytes)) return openPicture(bytes)
  assertBrief(bytes)
}

/** Decoding keeps one of the process's few workers busy, which its files and keys need too. */
export const ofStranger = createSlots(2)

/** Reads no more than the size. */
export async function openPicture(
  bytes: Uint8Array,
  mostPixels = MOST_PIXELS,
): Promise<NativePicture> {
  assertBrief(bytes)
  const { default: sharp } = await import('sharp')
  sharp.cache(false) // each picture is opened once
  const file = isPng(bytes) ? withoutPackedTexts(bytes) : bytes
  const picture = sharp(file, { failOn: 'error', limitInputPixels: mostPixels }).autoOrient()
  const { autoOrient: size } = await picture.metadata()
  if (size.width * size.height > mostPixels) throw new CodeError('ERR_AVATAR_IMAGE')
  return { ...size, picture }
}

const nativePreview = ({ picture }: NativePicture): Promise<Buffer> =>
  picture
    .resize(PREVIEW_SIDE, PREVIEW_SIDE, { fit: 'inside', withoutEnlargement: true })
    .png()
    .toBuffer()

function previewOf({ png }: { readonly png?: string }): Buffer {
  if (!png) throw new CodeError('ERR_AVATAR_IMAGE')
  return Buffer.from(png, 'base64')
}

/** Fails for what cannot be shown, also where only the end of the file is missing. */
export async function measureAvatar(
  bytes: Uint8Array,
  page: DecoderPage | undefined,
): Promise<ImageSize> {
  const native = await openNative(bytes)
  if (!native) return decodeAvatar(bytes, page)
  await ofStranger(() => nativePreview(native))
  return native
}

/** A PNG that fits into a small square. Small pictures keep their size. */
export async function avatarPreviewPng(
  bytes: Uint8Array,
  page: DecoderPage | undefined,
): Promise<Uint8Array> {
  const native = await openNative(bytes)
  return native ? nativePreview(native) : previewOf(await decodeAvatar(bytes, page, 'preview'))
}

/** The middle of a PNG, JPEG or WebP at its full size, as a PNG of at most 25 MiB. */
export async function squareAvatarPng(
  bytes: Uint8Array,
  page: DecoderPage | undefined,
): Promise<Uint8Array> {
  if (!isPng(bytes) && !isJpeg(bytes) && !isWebP(bytes)) throw new CodeError('ERR_AVATAR_IMAGE')
  assertBrief(bytes)
  const { png } = await decodeAvatar(bytes, page, 'square')
  if (!png) throw new CodeError('ERR_FILE_SIZE')
  return Buffer.from(png, 'base64')
}

/** The picture as the program's own page gets it: no file of a stranger but WebP reaches it as it is. */
export async function avatarForPage(
  bytes: Uint8Array,
  page: DecoderPage | undefined,
): Promise<{ readonly type: 'image/png' | 'image/webp'; readonly body: Uint8Array }> {
  const native = await openNative(bytes)
  if (native) {
    const isLarge = Math.max(native.width, native.height) > MOST_SIDE
    const body = await ofStranger(() =>
      isLarge ? nativePreview(native) : native.picture.png().toBuffer(),
    )
    return { type: 'image/png', body }
  }
  const decoded = await decodeAvatar(bytes, page, 'preview')
  const isLarge = Math.max(decoded.width, decoded.height) > MOST_SIDE
  return isWebP(bytes) && !isLarge
    ? { type: 'image/webp', body: bytes }
    : { type: 'image/png', body: previewOf(decoded) }
}
