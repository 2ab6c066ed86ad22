const SOF0 = 0xc0
const [RST0, RST7] = [0xd0, 0xd7]
const EOI = 0xd9
const SOS = 0xda

/** Whether it has no length: it stands among a picture's data, or readers pass over it. */
const isBare = (marker: number) => marker < SOF0 || (marker >= RST0 && marker <= RST7)

/**
 * Whether a JPEG draws itself more than `most` times over, each time as slowly as the first: a small
 * file can keep its reader busy for minutes. What follows its end, as the film of a photo, is not read.
 */
export function hasMoreScans(jpeg: Uint8Array, most: number): boolean {
  const bytes = Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.length)
  let scans = 0
  for (let at = bytes.indexOf(0xff, 2); at !== -1 && at + 3 < bytes.length; ) {
    const marker = bytes[at + 1]
    if (marker === EOI) return false
    if (marker === 0xff) at++
    else if (isBare(marker)) at = bytes.indexOf(0xff, at + 2)
    else {
      if (marker === SOS && ++scans > most) return true
      at = bytes.indexOf(0xff, at + 2 + bytes.readUInt16BE(at + 2))
    }
  }
  return false
}
