const SOF0 = 0xc0
const [RST0, RST7] = [0xd0, 0xd7]
const EOI = 0xd9
const SOS = 0xda

/** Cameras and editors make a dozen. */
const MOST_SCANS = 200
/** Far more than a picture needs. Readers keep some of them, at a hundred times their length. */
const MOST_SEGMENTS = 10_000

/** Whether it has no length: it stands among a picture's data, or readers pass over it. */
const isBare = (marker: number) => marker < SOF0 || (marker >= RST0 && marker <= RST7)

/**
 * Whether a JPEG draws itself over and over, each time as slowly as the first, or has segments without
 * end: a small file can keep its reader busy for minutes. What follows its end, as the film of a photo,
 * is not read.
 */
export function isEndlessJpeg(jpeg: Uint8Array): boolean {
  const bytes = Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.length)
  let segments = 0
  let scans = 0
  for (let at = bytes.indexOf(0xff, 2); at !== -1 && at + 3 < bytes.length; ) {
    const marker = bytes[at + 1]
    if (marker === EOI) return false
    if (marker === 0xff) at++
    else if (isBare(marker)) at = bytes.indexOf(0xff, at + 2)
    else {
      if (++segments > MOST_SEGMENTS || (marker === SOS && ++scans > MOST_SCANS)) return true
      at = bytes.indexOf(0xff, at + 2 + bytes.readUInt16BE(at + 2))
    }
  }
  return false
}

/**
 * Whether a JPEG comes in a single scan, as cameras write it. Any other is unfolded whole by whoever
 * draws it, however small. The library does not tell of those that have a second picture behind them.
 */
export function hasSingleScan(jpeg: Uint8Array): boolean {
  const bytes = Buffer.from(jpeg.buffer, jpeg.byteOffset, jpeg.length)
  let colours: number | undefined
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff; ) {
    const marker = bytes[at + 1]
    if (marker === 0xff || isBare(marker)) return false
    if (marker === SOF0) colours = bytes[at + 9]
    if (marker === SOS) return bytes[at + 4] === colours
    at += 2 + bytes.readUInt16BE(at + 2)
  }
  return false
}
