/** A moving picture has one for each of its frames: these are some minutes of them. */
const MOST_CHUNKS = 10_000

/**
 * Whether a WebP has chunks without end. Readers look for each frame from the first one on: a small
 * file of many keeps them busy for minutes. What follows its end, as the zeros of a padded file, is not
 * read.
 */
export function isEndlessWebP(webp: Uint8Array): boolean {
  const bytes = Buffer.from(webp.buffer, webp.byteOffset, webp.length)
  const end = Math.min(8 + bytes.readUInt32LE(4), bytes.length)
  let chunks = 0
  for (let at = 12; at + 8 <= end; ) {
    if (++chunks > MOST_CHUNKS) return true
    const size = bytes.readUInt32LE(at + 4)
    at += 8 + size + (size % 2)
  }
  return false
}

const [ZTXT, ITXT] = [0x7a545874, 0x69545874]

/**
 * The same PNG without its packed texts, which may unfold to a thousand times their length: a small
 * file of them fills the memory of whoever only measures it.
 */
export function withoutPackedTexts(png: Uint8Array): Uint8Array {
  const kept = Buffer.from(png)
  let length = 8
  for (let at = length; at + 8 <= kept.length; ) {
    const type = kept.readUInt32BE(at + 4)
    const end = Math.min(at + 12 + kept.readUInt32BE(at), kept.length)
    if (type !== ZTXT && type !== ITXT) {
      kept.copyWithin(length, at, end)
      length += end - at
    }
    at = end
  }
  return kept.subarray(0, length)
}
