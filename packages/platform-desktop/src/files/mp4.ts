/*
 * Finds the movie box of an MP4 file and collects its duration, picture size and codecs.
 * `findMovie` searches the top level; `readMovie` then walks the tracks with the same reader, so
 * both draw on its one allowance of boxes. The nested functions write into the shared variables of
 * `readMovie`, which are returned at the end. Absent boxes mostly just leave a fact out, whereas
 * contradictory or truncated ones throw.
 */
import { isAac } from './aac.ts'
import { type Box, type BoxReader, previewFailed, type Range } from './boxes.ts'

export interface Movie {
  readonly hasVideo: boolean
  /** The type of each sample entry, and "non-aac" for sound that is something else. */
  readonly codecs: readonly string[]
  readonly width?: number
  readonly height?: number
  readonly durationMs?: number
}

const sizeOf = ({ start, end }: Range): number => end - start

function assertLong(range: Range, length: number): void {
  if (sizeOf(range) < length) throw previewFailed()
}

/**
 * The lengths cover the last field read: 24 + 8 = 32 in the long form, 16 + 4 = 20 in the short
 * one. A duration of 900 at a scale of 600 gives 1500 ms; a scale of zero gives undefined instead
 * of a division by zero.
 */
function readDuration(bytes: Buffer, mvhd: Range): number | undefined {
  assertLong(mvhd, 1)
  const isLong = bytes.readUInt8(mvhd.start) === 1
  assertLong(mvhd, isLong ? 32 : 20)
  const scale = bytes.readUInt32BE(mvhd.start + (isLong ? 20 : 12))
  const duration = isLong
    ? Number(bytes.readBigUInt64BE(mvhd.start + 24))
    : bytes.readUInt32BE(mvhd.start + 16)
  return scale === 0 ? undefined : Math.round((duration * 1000) / scale)
}

/** Looks no further than it must: behind the media there may be anything. */
export function findMovie({ iterateBoxes }: BoxReader, length: number): Box | undefined {
  let movie: Box | undefined
  let hasMedia = false
  for (const box of iterateBoxes({ start: 0, end: length })) {
    // The first movie box counts. Either order is fine, since the loop goes on until media has
    // been seen as well.
    if (box.type === 'moov') movie ??= box
    if (box.type === 'mdat') hasMedia = true
    if (movie && hasMedia) break
  }
  return movie
}

export function readMovie(bytes: Buffer, { iterateBoxes, first }: BoxReader, movie: Box): Movie {
  const codecs: string[] = []
  let hasVideo = false
  let picture: { width: number; height: number } | undefined
  let durationMs: number | undefined

  // The fixed part of the entry takes 78 bytes, and its child boxes follow. With several such
  // entries, the size of the last one stays.
  function readPicture(entry: Box): void {
    assertLong(entry, 78)
    picture = {
      width: bytes.readUInt16BE(entry.start + 24),
      height: bytes.readUInt16BE(entry.start + 26),
    }
    const config = first('avcC', { start: entry.start + 78, end: entry.end })
    if (!config || sizeOf(config) < 7 || bytes.readUInt8(config.start) !== 1) throw previewFailed()
  }

  function isAacEntry(entry: Box): boolean {
    assertLong(entry, 28)
    const version = bytes.readUInt16BE(entry.start + 8)
    // An unknown layout is not damage: the sound merely counts as something other than AAC.
    if (version > 1) return false
    const children = { start: entry.start + (version === 1 ? 44 : 28), end: entry.end }
    if (children.start > children.end) throw previewFailed()
    // The descriptor is either a direct child or inside "wave". Without a "wave" box `first`
    // receives undefined and returns undefined.
    const esds = first('esds', children) ?? first('esds', first('wave', children))
    return esds !== undefined && isAac(bytes, esds)
  }

  function readEntries(description: Box): void {
    let count = 0
    for (const entry of iterateBoxes({ start: description.start + 8, end: description.end })) {
      count++
      codecs.push(entry.type)
      if (entry.type === 'avc1' || entry.type === 'avc3') readPicture(entry)
      // The entry then appears twice, as "mp4a" and as "non-aac".
      if (entry.type === 'mp4a' && !isAacEntry(entry)) codecs.push('non-aac')
    }
    // The declared number stands in the four bytes before the entries. Comparing it afterwards
    // reveals missing and surplus entries alike.
    if (count !== bytes.readUInt32BE(description.start + 4)) throw previewFailed()
  }

  function readTrack(track: Box): void {
    const media = first('mdia', track)
    const handler = first('hdlr', media)
    if (handler && sizeOf(handler) >= 12) {
      // One video track is enough; later sound tracks must not reset the flag.
      hasVideo ||= bytes.toString('latin1', handler.start + 8, handler.start + 12) === 'vide'
    }
    const description = first('stsd', first('stbl', first('minf', media)))
    if (description && sizeOf(description) >= 8) readEntries(description)
  }

  const header = first('mvhd', movie)
  if (header) durationMs = readDuration(bytes, header)
  for (const box of iterateBoxes(movie)) if (box.type === 'trak') readTrack(box)
  // Without a picture the spread adds nothing, so width and height are absent.
  return { hasVideo, codecs, ...picture, durationMs }
}
