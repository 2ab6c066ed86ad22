/*
 * Tells the kind of a file from its first bytes and, for films, from the boxes inside.
 * `inspectMedia` tries the signatures in turn and passes anything with an "ftyp" box to
 * `inspectMp4`, which lets `findMovie` and `readMovie` do the parsing and then judges the codecs.
 * What matches nothing is a plain file, not an error.
 */
import { createBoxReader, previewFailed } from './boxes.ts'
import { findMovie, readMovie } from './mp4.ts'

export interface MediaInfo {
  readonly kind: 'image' | 'video' | 'file'
  readonly mime: string
  /** Whether the program can show it in place. */
  readonly supported: boolean
  readonly width?: number
  readonly height?: number
  readonly durationMs?: number
}

const FILE: MediaInfo = { kind: 'file', mime: 'application/octet-stream', supported: false }
const PICTURE_BRANDS = ['heic', 'heix', 'hevc', 'mif1', 'avif', 'avis']
const SHOWN_CODECS = ['avc1', 'avc3', 'mp4a']

function inspectMp4(
  bytes: Buffer,
  brand: string,
  reportCodecs?: (codecs: readonly string[]) => void,
): MediaInfo {
  const reader = createBoxReader(bytes)
  // This walk comes before the brand is judged, so damaged boxes that it meets fail for a picture
  // too.
  const movie = findMovie(reader, bytes.length)
  if (PICTURE_BRANDS.includes(brand)) return { ...FILE, kind: 'image' }
  if (!movie) throw previewFailed()
  const { hasVideo, codecs, ...facts } = readMovie(bytes, reader, movie)
  reportCodecs?.(codecs)
  // Sound alone counts as a file, but its codecs have been reported by now.
  if (!hasVideo) return FILE
  const isQuickTime = brand === 'qt  '
  // "non-aac" is not in the list, so one such track makes the whole film unsupported.
  const isShown = codecs.every((codec) => SHOWN_CODECS.includes(codec))
  return {
    kind: 'video',
    mime: isQuickTime ? 'video/quicktime' : 'video/mp4',
    supported: !isQuickTime && isShown && codecs.some((codec) => codec.startsWith('avc')),
    ...facts,
  }
}

/** Decides by the bytes how a file is sent and shown. Fails where a film's structure is damaged. */
export function inspectMedia(
  input: Uint8Array,
  reportCodecs?: (codecs: readonly string[]) => void,
): MediaInfo {
  // A view of the same memory, not a copy; the offset matters when the input is part of a larger
  // buffer.
  const bytes = Buffer.from(input.buffer, input.byteOffset, input.byteLength)
  const text = (start: number, end: number) => bytes.toString('latin1', start, end)
  const image = (mime: string): MediaInfo => ({ kind: 'image', mime, supported: true })

  if (text(0, 3) === '\xff\xd8\xff') return image('image/jpeg')
  // Width and height occupy bytes 16 to 23, so 24 bytes must be there before they are read.
  if (bytes.length >= 24 && text(0, 8) === '\x89PNG\r\n\x1a\n') {
    const [width, height] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
    return { ...image('image/png'), width, height }
  }
  if (text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP') return image('image/webp')
  if (bytes.length >= 12 && text(4, 8) === 'ftyp') {
    return inspectMp4(bytes, text(8, 12), reportCodecs)
  }
  return FILE
}
