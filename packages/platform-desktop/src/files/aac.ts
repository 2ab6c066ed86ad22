import { previewFailed, type Range } from './boxes.ts'

interface Descriptor extends Range {
  readonly tag: number
}

const ES = 3
const DECODER_CONFIG = 4
const DECODER_SPECIFIC = 5

const MPEG4_AUDIO = 0x40
const MPEG2_AAC = [0x66, 0x67, 0x68]
/** Of ISO/IEC 14496-3. */
const AAC_OBJECT_TYPES = [1, 2, 3, 4, 5, 6, 17, 19, 20, 21, 22, 23, 29]

/** The length stands behind the tag, in up to four bytes of seven bits each. */
function descriptor(bytes: Buffer, { start, end }: Range): Descriptor {
  let length = 0
  for (let at = start + 1; at < Math.min(end, start + 5); at++) {
    const byte = bytes.readUInt8(at)
    length = (length << 7) | (byte & 127)
    if (byte > 127) continue
    if (length > end - at - 1) break
    return { tag: bytes.readUInt8(start), start: at + 1, end: at + 1 + length }
  }
  throw previewFailed()
}

/** Whether an "esds" box describes AAC, by its descriptors (ISO/IEC 14496-1). */
export function isAac(bytes: Buffer, esds: Range): boolean {
  const es = descriptor(bytes, { start: esds.start + 4, end: esds.end })
  if (es.tag !== ES || es.end - es.start < 3) return false
  const flags = bytes.readUInt8(es.start + 2)
  let at = es.start + 3
  if (flags & 0x80) at += 2 // depends on another stream
  if (flags & 0x40) {
    if (at >= es.end) return false
    at += 1 + bytes.readUInt8(at) // has a URL
  }
  if (flags & 0x20) at += 2 // has a clock reference

  const config = descriptor(bytes, { start: at, end: es.end })
  if (config.tag !== DECODER_CONFIG || config.end - config.start < 13) return false
  const objectType = bytes.readUInt8(config.start)
  if (objectType !== MPEG4_AUDIO) return MPEG2_AAC.includes(objectType)

  const specific = descriptor(bytes, { start: config.start + 13, end: config.end })
  if (specific.tag !== DECODER_SPECIFIC || specific.end === specific.start) return false
  return AAC_OBJECT_TYPES.includes(bytes.readUInt8(specific.start) >> 3)
}
