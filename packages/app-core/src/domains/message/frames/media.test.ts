/*
 * Builds media frames as text and checks which of them `parseMedia` takes, what it leaves out of
 * those, and which can be fetched by others. The helpers make references and manifests whose sizes
 * agree, so that a case can spoil a single thing. The rest covers the framing of albums and the
 * types found by file endings.
 */
import { describe, expect, it } from 'vitest'
import { frameAlbum, mediaFrameReady, mimeFromUri, parseMedia } from './index.ts'

const MIB = 1024 * 1024
/**
 * Meets the strict form that pieces need: 64 hex digits, a key of 43 characters and `=`, and a
 * nonce of 32 characters.
 */
const ref = (size: number, sha256 = 'ab'.repeat(32)) => ({
  ck: `${'A'.repeat(43)}=`,
  nonce: 'A'.repeat(32),
  sha256,
  size,
})
/**
 * The last piece takes the rest: 100 MiB in pieces of 8 MiB are 12 full ones and one of 4 MiB.
 */
const manifest = (size: number, chunkSize: number) => ({
  version: 2,
  size,
  chunkSize,
  refs: Array.from({ length: Math.ceil(size / chunkSize) }, (_, i) =>
    ref(Math.min(chunkSize, size - i * chunkSize)),
  ),
})
const text = (frame: object) => `\0\0media:${JSON.stringify(frame)}`
const image = { mediaType: 'image', mime: 'image/png', ref: ref(5) }
const video = { mediaType: 'video', mime: 'video/mp4' }
const file = { mediaType: 'file', mime: 'application/pdf' }

// Several cases sit at a limit. 100 MiB in pieces of 800 KiB are exactly 128, the most that a
// video may have, and 129 KiB in pieces of 1 KiB are one too many.
it.each([
  ['a picture', image, true],
  ['other text', 'media:{}', false],
  ['damaged text', '\0\0media:{"ref"', false],
  ['two sources', { ...image, fileChunks: manifest(9 * MIB, 8 * MIB) }, false],
  ['a source that is null', { ...video, ref: null, videoChunks: manifest(MIB, MIB) }, false],
  ['a video of 128 pieces', { ...video, videoChunks: manifest(100 * MIB, 800 * 1024) }, true],
  ['a video of 129 pieces', { ...video, videoChunks: manifest(129 * 1024, 1024) }, false],
  ['a large file', { ...file, fileChunks: manifest(100 * MIB, 8 * MIB) }, true],
  ['a file in small pieces', { ...file, fileChunks: manifest(9 * MIB, 4 * MIB) }, false],
  ['a file that says it is a video', { ...video, fileChunks: manifest(9 * MIB, 8 * MIB) }, false],
  [
    'a piece that is too long',
    { ...file, fileChunks: { ...manifest(9 * MIB, 8 * MIB), refs: [ref(8 * MIB), ref(MIB + 1)] } },
    false,
  ],
])('takes %s: %s', (_, frame, taken) => {
  expect(parseMedia(typeof frame === 'string' ? frame : text(frame)) !== null).toBe(taken)
})

describe('an album', () => {
  const album = (...items: object[]) => parseMedia(text({ ...image, items }))
  const other = { mime: 'image/png', ref: ref(6) }

  it('loses the pictures that nobody could show', () => {
    // The element in the middle has no `mime` and is dropped, which leaves two.
    expect(album(image, { ref: ref(6) }, other)?.items).toHaveLength(2)
    // Only one would be left, and a list needs two, so the frame stands alone.
    expect(album(image, { ref: ref(6) })?.items).toBeUndefined()
  })

  it('is refused when it does not begin with what the frame stands for', () => {
    const clip = { mime: 'video/mp4', videoChunks: manifest(MIB, MIB) }
    const other = { mime: 'video/mp4', videoChunks: manifest(2 * MIB, MIB) }
    const frame = { ...video, ...clip }
    expect(parseMedia(text({ ...frame, items: [clip, other] }))?.items).toHaveLength(2)
    // The frame carries the source of `clip`, so a list that begins with another video contradicts
    // it. Albums without pieces are not held to this.
    expect(parseMedia(text({ ...frame, items: [other, clip] }))).toBeNull()
  })
})

it('keeps a frame whose preview, caption or measures are none, without them', () => {
  // Each is wrong in its own way: a caption that is no text, a thumbnail above 1 MiB, a width that
  // is text, a negative height, and a duration beyond the safe integers.
  const more = { caption: 5, thumbnail: ref(2 * MIB), w: '9', h: -1, durationMs: 1e300 }
  // `toEqual` passes over keys that are undefined, which is how details are left out.
  expect(parseMedia(text({ ...image, ...more }))).toEqual(image)
  expect(parseMedia(text({ ...image, thumbnail: ref(9) }))?.thumbnail).toEqual(ref(9))
})

it.each([
  ['uploaded', image, true],
  ['on its way', { ...image, ref: { ck: '', nonce: '', sha256: '', size: 5 } }, false],
  ['in part on its way', { ...image, items: [image, { ...image, ref: ref(1, '') }] }, false],
  ['a video', { ...video, videoChunks: manifest(MIB, MIB) }, true],
])('knows what can be fetched: %s', (_, frame, ready) => {
  const parsed = parseMedia(text(frame))
  // A frame that does not parse gives null and fails the case, so `false` means parsed but not
  // ready.
  expect(parsed && mediaFrameReady(parsed)).toBe(ready)
})

it('frames an album, and a single picture without a list', () => {
  const { mediaType, ...item } = image
  const second = { mime: 'image/png', ref: ref(6) }
  expect(frameAlbum('image', [item], '')).toBe(text({ ref: ref(5), mediaType, mime: 'image/png' }))
  const album = parseMedia(frameAlbum('image', [item, second], 'both'))
  expect(album).toEqual({ ...image, items: [item, second], caption: 'both' })
  expect(() => frameAlbum('image', [])).toThrow()
})

it.each([
  ['photo.JPG?width=5', 'image/jpeg'],
  ['pending-media/a.tar.gz', 'application/octet-stream'],
  ['constructor', 'application/octet-stream'],
])('knows types by their endings: %s', (uri, mime) => expect(mimeFromUri(uri)).toBe(mime))
