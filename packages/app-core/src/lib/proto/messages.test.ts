/*
 * Pins the wire format of each content type to bytes written out by hand, then damages those bytes
 * to show how decoding degrades. `proves` registers three tests for each sample: an exact round
 * trip, a cut at each byte, and a flip of each bit. The cases after the samples cover omitted
 * values, unknown and repeated fields, and wire types that cannot be skipped.
 */
import { expect, it } from 'vitest'
import { decodeBundle, encodeBundle } from './bundle.ts'
import {
  decodeGroupBundle,
  decodeKeyUpdate,
  decodePrivacyGroupMessage,
  encodeGroupBundle,
  encodeKeyUpdate,
  encodePrivacyGroupMessage,
} from './group-content.ts'
import { decodeMessage, encodeMessage, messageRefHex } from './message.ts'

const b = (...values: number[]) => new Uint8Array(values)
/**
 * Whitespace has to go first, because `Buffer.from` stops decoding hex at the first character that
 * is not a digit.
 */
const fromHex = (text: string) => b(...Buffer.from(text.replaceAll(/\s/g, ''), 'hex'))

/** Whatever differs in one field, its number or its order shows here. */
function proves<T extends object>(
  name: string,
  encode: (record: T) => Uint8Array,
  decode: (bytes: Uint8Array) => T,
  record: T,
  bytes: string,
) {
  it(`writes and reads ${name}`, () => {
    expect(encode(record)).toEqual(fromHex(bytes))
    expect(decode(fromHex(bytes))).toEqual(record)
  })

  // A sample must list all fields that the decoder fills in by default, and its last field on the
  // wire must hold something that a cut loses.
  it(`reads what is there of ${name} that is cut at any byte`, () => {
    const whole = fromHex(bytes)
    for (let length = 0; length < whole.length; length++) {
      const found = decode(whole.subarray(0, length))
      // A cut tag can name another field: 9001 is field 18, but 90 alone reads as field 2, which
      // then comes out empty. No key may appear that the sample lacks.
      expect(Object.keys(record)).toEqual(expect.arrayContaining(Object.keys(found)))
      expect(found).not.toEqual(record)
    }
  })

  it(`fails at nothing but an unknown wire type in ${name} with any bit flipped`, () => {
    const whole = fromHex(bytes)
    for (let bit = 0; bit < 8 * whole.length; bit++) {
      const at = bit >> 3
      try {
        // Bits count from the lowest of each byte: bit 10 is in byte 1, under mask 4.
        decode(whole.with(at, whole[at] ^ (1 << (bit & 7))))
      } catch (error) {
        // A known field is read as declared whatever its wire type, so 0a flipped to 0b still
        // gives field 1. The error needs an unknown number together with one of these four types.
        expect(String(error)).toMatch(/^Error: proto: unsupported wire type [3467]$/)
      }
    }
  })
}

const grant = { signerPub: b(1), did: b(2), sigAcctIk: b(3) }

// 300 is written as ac02, which is 44 plus 2 times 128, and -1 takes ten bytes as a 64-bit two's
// complement. The second mark omits its empty device id, and the clock of zeros still appears as
// 8a0100, a nested record of length 0.
proves(
  'a message',
  encodeMessage,
  decodeMessage,
  {
    messageContent: b(1),
    sender: b(2),
    receiver: b(3),
    timestamp: 300,
    messageId: { senderDeviceId: b(1), senderSeq: 2, groupId: b(3) },
    hlc: { physicalTime: 5, logicalCounter: 6 },
    anchorMsgId: { senderDeviceId: b(7), senderSeq: 8 },
    messageHash: b(8),
    signature: b(9),
    serverTimestamp: -1,
    messageStored: true,
    serverSignature: b(12),
    messageType: 13,
    helloParams: { ik: b(1), spk: b(2), opk: b(3) },
    ackMarks: [
      { senderDeviceId: b(1), watermarkSeq: 2 },
      { senderDeviceId: b(), watermarkSeq: 3 },
    ],
    ackDevice: b(16),
    anchorHlc: { physicalTime: 0, logicalCounter: 0 },
    mentionAll: true,
  },
  `0a0101 120102 1a0103 20ac02
   2a08 0a0101 1002 1a0103
   3204 0805 1006
   3a05 0a0107 1008
   420108 4a0109 50ffffffffffffffffff01 5801 62010c 680d
   7209 0a0101 120102 1a0103
   7a05 0a0101 1002
   7a02 1003
   82010110 8a0100 900101`,
)

// Fields go out by number, not by group: in the second wrap the optional `tag`, number 1, precedes
// the required `wrap`, number 2. The grant skips from field 1 to 3.
proves(
  'the bundle of a one-to-one message',
  encodeBundle,
  decodeBundle,
  {
    senderId: b(1),
    body: b(2),
    wraps: [{ wrap: b(1) }, { tag: b(2), wrap: b(3), hello: { ik: b(4) } }],
    sigSigner: b(4),
    grant,
    bodyNonce: b(6),
  },
  `0a0101 120102
   1a03 120101
   1a0b 0a0102 120103 1a03 0a0104
   220104
   2a09 0a0101 1a0102 220103
   320106`,
)

proves(
  'the bundle of a group message',
  encodeGroupBundle,
  decodeGroupBundle,
  { groupId: b(1), keyEpoch: 2, nonce: b(3), ciphertext: b(4), sigEnvelope: b(5), grant },
  '0a0101 1002 1a0103 220104 2a0105 3209 0a0101 1a0102 220103',
)

// The counter of 0 is not on the wire, where the clock is just 0801, yet it reads back as 0.
proves(
  'the message of an anonymous member',
  encodePrivacyGroupMessage,
  decodePrivacyGroupMessage,
  {
    groupId: b(1),
    groupAddr: b(2),
    signPub: b(3),
    keyEpoch: 4,
    nonce: b(5),
    ciphertext: b(6),
    anonSig: b(7),
    msgType: 4,
    hlc: { physicalTime: 1, logicalCounter: 0 },
  },
  '0a0101 120102 1a0103 2004 2a0105 320106 3a0107 4004 4a02 0801',
)

// Each entry is a field 3 of its own, 1a06 and six bytes, in the order of the array.
proves(
  'the update of a group key',
  encodeKeyUpdate,
  decodeKeyUpdate,
  {
    groupId: b(1),
    keyEpoch: 2,
    entries: [
      { boxPub: b(1), wrap: b(2) },
      { boxPub: b(3), wrap: b(4) },
    ],
    sigOwner: b(4),
  },
  '0a0101 1002 1a06 0a0101 120102 1a06 0a0103 120104 220104',
)

// A false `mentionAll` is therefore absent after decoding, not false, since it is an optional
// field.
it('leaves out what is empty', () => {
  const empty = { sender: b(), timestamp: 0, mentionAll: false, ackMarks: [] }
  expect(encodeMessage(empty)).toEqual(b())
})

it('tells the service of a meeting its group, and devices not', () => {
  const bytes = encodeMessage({ messageContent: b(1), meetingGroupId: b(2) })
  expect(bytes).toEqual(fromHex('0a0101 9a010102'))
  // The decoder does not know field 19 and steps over it by its wire type.
  expect(decodeMessage(bytes)).not.toHaveProperty('meetingGroupId')
})

/**
 * What the decoder fills in for the four required fields when the wire has none of them.
 */
const nothing = { messageContent: b(), sender: b(), receiver: b(), timestamp: 0 }

// The number cut after ac keeps that byte's low seven bits, 44. The fields of a later version are
// all number 100, once in each wire type that can be skipped. When a nested field comes twice, the
// second replaces the first whole, so the counter 6 is gone.
it.each([
  ['nothing', '', {}],
  ['cut inside a text', '120102 0a0401', { sender: b(2), messageContent: b(1) }],
  ['cut inside a number', '120102 20ac', { sender: b(2), timestamp: 44 }],
  ['cut after a tag', '120102 20', { sender: b(2) }],
  ['a length far beyond the end', '0affffffffffffffff7f01', { messageContent: b(1) }],
  ['cut inside a nested message', '3204 0805', { hlc: { physicalTime: 5, logicalCounter: 0 } }],
  [
    'fields of a later version',
    'a0060a a1060102030405060708 a2060107 a50601020304 2007',
    {
      timestamp: 7,
    },
  ],
  ['a field twice', '3204 0805 1006 3202 0807', { hlc: { physicalTime: 7, logicalCounter: 0 } }],
  ['a number where bytes belong', '0802 0102', { messageContent: b(1, 2) }],
])('reads what is there: %s', (_, bytes, found) => {
  // Strict, so that an optional field set to undefined would fail the test.
  expect(decodeMessage(fromHex(bytes))).toStrictEqual({ ...nothing, ...found })
})

// a306 is field 100 with wire type 3, and the other cases cover 4, 6 and 7. Inside a nested record
// the error ends the outer decoding as well.
it.each([
  ['a message', decodeMessage, '0a0101 a306'],
  ['a message inside it', decodeMessage, '2a02 a306'],
  ['a wrap', decodeBundle, '1a02 a306'],
  ['a group bundle', decodeGroupBundle, 'a406'],
  ['an anonymous message', decodePrivacyGroupMessage, 'a606'],
  ['a key update', decodeKeyUpdate, 'a706'],
])('refuses a field in %s that it cannot step over', (_, decode, bytes) => {
  expect(() => decode(fromHex(bytes))).toThrow('proto: unsupported wire type')
})

it('names a message by device and number, wherever it went', () => {
  const id = { senderDeviceId: new Uint8Array(16).fill(0xab), senderSeq: 1 }
  expect(messageRefHex(id)).toBe(`0a10${'ab'.repeat(16)}1001`)
  // The id picks its two fields by name, so a group that comes along changes nothing.
  expect(messageRefHex({ ...id, groupId: b(1) })).toBe(messageRefHex(id))
})
