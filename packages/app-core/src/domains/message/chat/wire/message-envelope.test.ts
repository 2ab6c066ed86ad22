/*
 * Pins the bytes of message envelopes in both directions, then their limits: unknown fields,
 * nesting without end, and link previews that lack what they need. Link previews also pass through
 * their base64 form, so those tests cover the conversion together with the codec.
 */
import { expect, it } from 'vitest'
import { hexToBytes, utf8 } from '../../../../lib/index.ts'
import { fromEnvPreview, toEnvPreview } from './link-preview.ts'
import { decodeEnvelope, encodeEnvelope, type MessageEnvelope } from './message-envelope.ts'

const b = (...bytes: number[]) => new Uint8Array(bytes)
const media = { ck: b(1), nonce: b(2), sha256: '3', size: 4, mediaType: 5 }
const image = { ck: b(1), nonce: b(2), sha256: '3', size: 4 }

it.each<[string, MessageEnvelope, string]>([
  ['nothing', { msgType: 0 }, ''],
  ['an edit', { msgType: 15, bodyInline: 'hi' }, '080f 12026869'],
  [
    'a reaction',
    {
      msgType: 10,
      anchorMsgId: { senderDeviceId: b(0xd1), senderSeq: 300 },
      reaction: {
        targetMsgId: utf8('d1:300'),
        reactorDid: b(0xaa),
        emoji: '👍',
        op: 2,
        hlc: { physicalTime: 5, logicalCounter: 0 },
      },
    },
    '080a 2206 0a01d1 10ac02 3a17 0a0664313a333030 1201aa 1a04f09f918d 2002 2a020805',
  ],
  [
    'everything else',
    {
      msgType: 1,
      media: { ...media, name: '6', durationMs: 7, waveform: b(8), thumb: media },
      quote: { targetMsgId: b(1), senderDid: b(2), digest: '3' },
      fwdOf: b(6),
      invite: { groupId: b(1), snapshotName: '3', snapshotMemberCount: 4, ver: 5, link: '6' },
      linkPreview: { url: '1', title: '2', desc: '3', siteName: '4', image, w: 6, h: 7 },
      translatedFrom: '0',
    },
    `0801 1a24 0a0101 120102 1a0133 2004 2805 320136 3807 420108 4a0d 0a0101 120102 1a0133 2004 2805
     2a09 0a0101 120102 1a0133 320106 420d 0a0101 1a0133 2004 2805 320136
     4a1d 0a0131 120132 1a0133 220134 2a0b 0a0101 120102 1a0133 2004 3006 3807 520130`,
  ],
])('writes and reads %s', (_, envelope, bytes) => {
  // A msgType of 0 takes no bytes and is read back as 0, so the first envelope is empty. In the
  // reaction, the sequence 300 is written ac 02, that is 44 plus 2 times 128, and the zero
  // logicalCounter is left out of the clock.
  const encoded = hexToBytes(bytes.replace(/\s/g, ''))
  expect(encodeEnvelope(envelope)).toEqual(encoded)
  expect(decodeEnvelope(encoded)).toEqual(envelope)
})

it('reads what later versions write, as far as it can be stepped over', () => {
  // Key 5a is field 11 with a length, so its three bytes are skipped; msgType then comes twice,
  // and the later 15 replaces 10.
  expect(decodeEnvelope(hexToBytes('080a5a03aabbcc080f'))).toEqual({ msgType: 15 })
  expect(() => decodeEnvelope(hexToBytes('080a5b'))).toThrow('proto: unsupported wire type 3')
})

it('gives up on pictures within pictures without end', () => {
  const levels = 100_000
  const bomb = new Uint8Array(6 * levels)
  for (let level = 0, at = 0; level < levels; level++) {
    // What this level claims to contain. It shrinks by five as the position grows by five, so all
    // levels end at the same place.
    const rest = bomb.length - at - 6
    // Seven bits to a byte, lowest first, with the top bit set on the first three. The largest
    // length, 599,994, leaves the fourth byte 0, which keeps each level at five bytes: one key and
    // four of length.
    const length = [rest & 127, (rest >> 7) & 127, (rest >> 14) & 127, rest >> 21]
    // 0x1a opens the envelope's media, field 3; 0x4a opens a thumb, field 9, inside the media
    // before it.
    bomb.set(
      [level === 0 ? 0x1a : 0x4a, ...length.map((bits, i) => (i < 3 ? bits | 128 : bits))],
      at,
    )
    at += 5
  }
  // Each thumb is decoded by the media codec again, 100,000 deep; any error will do.
  expect(() => decodeEnvelope(bomb)).toThrow()
})

it.each([
  [
    'whole',
    { url: 'u', title: 't', w: 3, image: { ck: 'AQ==', nonce: 'Ag==', sha256: 's', size: 4 } },
  ],
  ['only an address', { url: 'u' }],
])('carries a link preview: %s', (_, preview) => {
  const envelope = decodeEnvelope(
    encodeEnvelope({ msgType: 15, linkPreview: toEnvPreview(preview) }),
  )
  expect(fromEnvPreview(envelope.linkPreview)).toEqual(preview)
})

it('leaves out a preview without an address and a picture without a place', () => {
  expect(fromEnvPreview({ url: '' })).toBeUndefined()
  // Without a sha256 just the picture goes, and the rest of the preview stays.
  expect(fromEnvPreview({ url: 'u', image: { ...image, sha256: '' } })).toEqual({ url: 'u' })
})
