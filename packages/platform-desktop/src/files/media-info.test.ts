/*
 * Builds tiny pictures and films byte by byte and checks what `inspectMedia` makes of them. The
 * helpers nest as the format does: `box` wraps a payload, `track` wraps sample entries, and `film`
 * joins the brand, the movie and some media. Their paddings put each field at the offset where the
 * parser reads it, so a changed length moves what comes behind it. A case then varies one part to
 * reach one decision or failure.
 */
import { describe, expect, it, vi } from 'vitest'
import { inspectMedia } from './index.ts'

const u8 = (...values: number[]) => Buffer.from(values)
const u16 = (value: number) => u8(value >> 8, value & 255)
/**
 * The unsigned shift keeps values from 2 ** 31 upwards positive.
 */
const u32 = (value: number) => Buffer.concat([u16(value >>> 16), u16(value & 0xffff)])
const ascii = (text: string) => Buffer.from(text, 'latin1')
const zeros = (length: number) => Buffer.alloc(length)

/**
 * The size counts its own eight bytes of header, so an empty box says 8.
 */
const box = (type: string, ...parts: Uint8Array[]): Buffer => {
  const payload = Buffer.concat(parts)
  return Buffer.concat([u32(8 + payload.length), ascii(type), payload])
}
const ftyp = (brand = 'isom') => box('ftyp', ascii(brand), u32(0))
/**
 * In the short form the scale is at byte 12 and the duration at byte 16.
 */
const mvhd = (scale: number, duration: number) =>
  box('mvhd', zeros(12), u32(scale), u32(duration), zeros(80))
/**
 * A first byte of 1 selects the long form: scale at byte 20, then a duration of 64 bits whose
 * upper half is zero here.
 */
const mvhdLong = (scale: number, duration: number) =>
  box('mvhd', u8(1), zeros(19), u32(scale), u32(0), u32(duration), zeros(80))
/**
 * `count` can differ from the number of entries, to build a description that contradicts itself.
 */
const track = (handler: string, entries: Buffer[], count = entries.length) =>
  box(
    'trak',
    box(
      'mdia',
      box('hdlr', zeros(8), ascii(handler), zeros(12)),
      box('minf', box('stbl', box('stsd', u32(0), u32(count), ...entries))),
    ),
  )

/**
 * Width and height land at bytes 24 and 26, and 24 + 4 + 50 puts "avcC" at byte 78. The default
 * configuration has the least length accepted, seven bytes, and starts with version 1.
 */
const avc = (type = 'avc1', config = u8(1, 100, 0, 31, 255, 225, 0)) =>
  box(type, zeros(24), u16(640), u16(360), zeros(50), box('avcC', config))
/** An ES descriptor around the decoder's configuration, with lengths in the long form. */
const esds = (objectType: number, audioType: number, flags = u8(0)) => {
  // The bytes 0x80, 2 spell the length 2 in two steps of seven bits. The audio type fills the
  // upper five bits of the next byte, hence the shift.
  const specific = u8(5, 0x80, 2, audioType << 3, 0)
  const config = Buffer.concat([u8(4, 13 + specific.length, objectType), zeros(12), specific])
  const es = Buffer.concat([u16(1), flags, config])
  return box('esds', u32(0), u8(3, 0x80, 0x80, es.length), es)
}
/**
 * The children start at byte 28, or at 44 in version 1, which has 16 bytes more.
 */
const aac = (config = esds(0x40, 2), version = 0) =>
  box('mp4a', zeros(8), u16(version), zeros(18 + 16 * version), config)

const video = track('vide', [avc()])
const sound = (entry: Buffer) => track('soun', [entry])
const film = (...tracks: Buffer[]) =>
  Buffer.concat([ftyp(), box('moov', mvhd(600, 900), ...tracks), box('mdat', zeros(9))])

const SHOWN = { kind: 'video', mime: 'video/mp4', supported: true }
/**
 * 900 units at 600 a second are 1.5 seconds.
 */
const FACTS = { width: 640, height: 360, durationMs: 1500 }
const FILE = { kind: 'file', mime: 'application/octet-stream', supported: false }

// The cut PNG has 8 + 15 = 23 bytes, one too few to hold its height.
it.each([
  ['the shortest JPEG', u8(255, 216, 255), { kind: 'image', mime: 'image/jpeg', supported: true }],
  ['two bytes of it', u8(255, 216), FILE],
  [
    'a PNG with its size',
    Buffer.concat([ascii('\x89PNG\r\n\x1a\n'), zeros(8), u32(30), u32(40)]),
    { kind: 'image', mime: 'image/png', supported: true, width: 30, height: 40 },
  ],
  ['a PNG cut in its size', Buffer.concat([ascii('\x89PNG\r\n\x1a\n'), zeros(15)]), FILE],
  ['a WebP', ascii('RIFF....WEBP'), { kind: 'image', mime: 'image/webp', supported: true }],
  ['a HEIF', ftyp('heic'), { ...FILE, kind: 'image' }],
  ['nothing', u8(), FILE],
])('tells %s', (_, bytes, info) => {
  expect(inspectMedia(bytes)).toEqual(info)
})

describe('a film', () => {
  // In the last case 0xe0 announces three optional fields: two bytes for a stream, a URL of length
  // 1 with its byte 65, and two bytes for a clock.
  it.each([
    ['with AAC', sound(aac())],
    ['with the sound description of QuickTime', sound(aac(box('wave', esds(0x40, 2)), 1))],
    ['with MPEG-2 AAC', sound(aac(esds(0x67, 0)))],
    ['whose sound has every flag', sound(aac(esds(0x40, 5, u8(0xe0, 0, 0, 1, 65, 0, 0))))],
  ])('is shown: %s', (_, audio) => {
    expect(inspectMedia(film(video, audio))).toEqual({ ...SHOWN, ...FACTS })
  })

  it.each([
    ['MP3', sound(aac(esds(0x6b, 0)))],
    ['an unknown audio object', sound(aac(esds(0x40, 7)))],
    ['no description', sound(aac(zeros(0)))],
    ['Opus', sound(box('Opus', zeros(28)))],
  ])('is not shown with %s', (_, audio) => {
    expect(inspectMedia(film(video, audio))).toMatchObject({ kind: 'video', supported: false })
  })

  // The three loose bytes at the end are no box. They do no harm because the search stops once it
  // has seen both the movie and the media.
  it('may be long, of QuickTime, or followed by anything', () => {
    const movie = box('moov', mvhdLong(1000, 7_200_000), video)
    const bytes = Buffer.concat([ftyp('qt  '), movie, box('mdat'), u8(1, 2, 3)])
    expect(inspectMedia(bytes)).toMatchObject({
      mime: 'video/quicktime',
      supported: false,
      durationMs: 7_200_000,
    })
  })

  it('without a picture is a file, whose codecs are told all the same', () => {
    const report = vi.fn()
    expect(inspectMedia(film(sound(aac())), report)).toEqual(FILE)
    expect(report).toHaveBeenCalledExactlyOnceWith(['mp4a'])
  })

  // A 32-bit size of 1 means that the real size follows the type as 64 bits.
  const longSize = (size: bigint) => {
    const bytes = Buffer.concat([u32(1), ascii('free'), zeros(8)])
    bytes.writeBigUInt64BE(size, 8)
    return bytes
  }

  // Each case breaks one rule of the structure. The short entry has 77 bytes where 78 are needed,
  // and the last descriptor claims 127 bytes but has one.
  it.each([
    ['no movie', ftyp()],
    ['a box beyond the end', Buffer.concat([ftyp(), u32(99), ascii('free')])],
    ['a box smaller than its header', Buffer.concat([ftyp(), u32(7), ascii('free')])],
    ['a size beyond all numbers', Buffer.concat([ftyp(), longSize(2n ** 60n), film(video)])],
    ['a rest that is no box', Buffer.concat([ftyp(), box('moov', video, u8(1, 2, 3))])],
    ['fewer entries than it says', film(track('vide', [avc()], 2))],
    ['a short entry', film(track('vide', [box('avc1', zeros(77))]))],
    ['another version of its codec', film(track('vide', [avc('avc1', u8(2, 0, 0, 0, 0, 0, 0))]))],
    ['a descriptor beyond the end', film(video, sound(aac(box('esds', u32(0), u8(3, 127, 0)))))],
  ])('fails with %s', (_, bytes) => {
    expect(() => inspectMedia(bytes)).toThrow('ERR_PREVIEW_FAILED')
  })

  it('behind a million empty boxes is not looked for', () => {
    // Eight million bytes hold a million boxes of eight bytes, ten times what one reader may read.
    const filler = Buffer.alloc(8_000_000, box('free'))
    expect(() => inspectMedia(Buffer.concat([ftyp(), filler, film(video)]))).toThrow(
      'ERR_PREVIEW_FAILED',
    )
  })
})
