import { CodeError } from '@quorl/platform-desktop/lib'
import type { Page } from '../../../shell/index.ts'

/** A page that can open what the native decoder cannot. */
export type DecoderPage = Pick<Page, 'destroyed' | 'runHidden'>

export interface DecodedAvatar {
  readonly width: number
  readonly height: number
  /** In base64. */
  readonly png?: string
}

/** More could fill the memory of whoever opens it. */
export const MOST_PIXELS = 64_000_000
export const PREVIEW_SIDE = 320

/** A comment ends at its first end, or a file of many would keep the expression busy for years. */
const SVG = /^\s*(?:<\?xml\b[^>]*>\s*)?(?:<!--(?:(?!-->)[\s\S])*-->\s*)*<svg\b/i

/** The engine finds out by itself what everything else is. */
const typeOf = (bytes: Uint8Array): string =>
  SVG.test(new TextDecoder().decode(bytes.subarray(0, 4096))) ? 'image/svg+xml' : ''

/** Runs in the page. The engine reads a picture's size first, and its pixels when they are needed. */
async function decode(
  base64: string,
  type: string,
  previewSide: number,
  mostPixels: number,
): Promise<DecodedAvatar> {
  const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
  const url = URL.createObjectURL(new Blob([bytes], { type }))
  try {
    const image = new Image()
    await new Promise((resolve, reject) => {
      image.onload = resolve
      image.onerror = () => reject(new Error('ERR_AVATAR_IMAGE'))
      image.src = url
    })
    const { naturalWidth: width, naturalHeight: height } = image
    const pixels = width * height
    if (!(pixels > 0 && pixels <= mostPixels)) throw new Error('ERR_AVATAR_IMAGE')
    await image.decode()
    if (previewSide === 0) return { width, height }
    const scale = Math.min(1, previewSide / Math.max(width, height))
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(width * scale))
    canvas.height = Math.max(1, Math.round(height * scale))
    canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
    return { width, height, png: canvas.toDataURL('image/png').split(',')[1] }
  } finally {
    URL.revokeObjectURL(url)
  }
}

/** Opens a picture where neither the program nor its window can be harmed by it. */
export async function decodeAvatar(
  bytes: Uint8Array,
  page: DecoderPage | undefined,
  preview: boolean,
): Promise<DecodedAvatar> {
  if (!page || page.destroyed) throw new CodeError('ERR_AVATAR_IMAGE')
  const base64 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
  return page.runHidden(decode, base64, typeOf(bytes), preview ? PREVIEW_SIDE : 0, MOST_PIXELS)
}
