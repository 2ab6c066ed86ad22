import { createHash } from 'node:crypto'
import { createSerialQueue, hasCode } from '@quorl/app-core/lib'
import { CodeError } from '@quorl/platform-desktop/lib'
import type { Page } from '../../../shell/index.ts'

/** A page that can open what the native decoder cannot. */
export type DecoderPage = Pick<Page, 'destroyed' | 'runBriefly' | 'runHidden'>

export interface DecodedAvatar {
  readonly width: number
  readonly height: number
  /** In base64. Missing where none was wanted, or it would be too large. */
  readonly png?: string
}

interface Drawing {
  /** What is larger is drawn smaller. Without a side, nothing is drawn. */
  readonly side: number
  /** Only the middle of the picture. */
  readonly isSquare: boolean
  readonly mostLetters: number
}

/** More could fill the memory of whoever opens it. */
export const MOST_PIXELS = 64_000_000
export const PREVIEW_SIDE = 320
const MOST_LETTERS = Math.floor((25 * 1024 * 1024) / 3) * 4

/** A comment ends at its first end, or a file of many would keep the expression busy for years. */
const SVG = /^\s*(?:<\?xml\b[^>]*>\s*)?(?:<!--(?:(?!-->)[\s\S])*-->\s*)*<svg\b/i

const isDrawing = (bytes: Uint8Array): boolean =>
  SVG.test(new TextDecoder().decode(bytes.subarray(0, 4096)))

/** Runs in the page. The engine reads a picture's size first, and its pixels when they are needed. */
async function decode(
  base64: string,
  type: string,
  { side, isSquare, mostLetters }: Drawing,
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
    if (side === 0) return { width, height }
    const [w, h] = isSquare ? [Math.min(width, height), Math.min(width, height)] : [width, height]
    const [x, y] = [Math.floor((width - w) / 2), Math.floor((height - h) / 2)]
    const scale = Math.min(1, side / Math.max(w, h))
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(w * scale))
    canvas.height = Math.max(1, Math.round(h * scale))
    // Drawn by the graphics card, an endless picture would hold up all windows, and outlive its page.
    const context = canvas.getContext('2d', { willReadFrequently: true })
    context?.drawImage(image, x, y, w, h, 0, 0, canvas.width, canvas.height)
    const [, png = ''] = canvas.toDataURL('image/png').split(',')
    return { width, height, ...(png.length <= mostLetters && { png }) }
  } finally {
    URL.revokeObjectURL(url)
  }
}

const oneByOne = createSerialQueue()
/** How often each drawing, by its hash, has kept its page busy or brought it down. */
const failures = new Map<string, number>()
/** The first time, the computer may have been busy. */
const MOST_FAILURES = 2

/** A drawing of two kilobytes can have shapes without end, which nobody knows before it is drawn. */
async function inTurn<T>(bytes: Uint8Array, open: () => Promise<T>): Promise<T> {
  const hash = createHash('sha256').update(bytes).digest('hex')
  return oneByOne(async () => {
    const failed = failures.get(hash) ?? 0
    if (failed >= MOST_FAILURES) throw new CodeError('ERR_AVATAR_IMAGE')
    try {
      return await open()
    } catch (error) {
      if (hasCode(error, 'ERR_SHELL_ENGINE')) failures.set(hash, failed + 1)
      throw error
    }
  })
}

/** Opens a picture where neither the program nor its window can be harmed by it. */
export async function decodeAvatar(
  bytes: Uint8Array,
  page: DecoderPage | undefined,
  draw?: 'preview' | 'square',
): Promise<DecodedAvatar> {
  if (!page || page.destroyed) throw new CodeError('ERR_AVATAR_IMAGE')
  const base64 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
  const isSquare = draw === 'square'
  const side = draw === 'preview' ? PREVIEW_SIDE : isSquare ? MOST_PIXELS : 0
  const drawing = { side, isSquare, mostLetters: MOST_LETTERS }
  // The engine finds out by itself what everything else is.
  if (!isDrawing(bytes)) return page.runHidden(decode, base64, '', drawing, MOST_PIXELS)
  return inTurn(bytes, () => page.runBriefly(decode, base64, 'image/svg+xml', drawing, MOST_PIXELS))
}
