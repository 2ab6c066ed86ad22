/*
 * Checks pairing from the signed offer to the opened grant. A fixed offer, its ephemeral key and a
 * sealed grant made by other implementations pin the wire format, while round trips cover output
 * that is random on each run. The failure tables change one thing at a time in otherwise good
 * input. The last group tests the JSON of a grant on its own, without encryption.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex, hexToBytes, utf8ToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  createPairOffer,
  openPairGrant,
  type PairOffer,
  sealPairGrant,
  verifyPairOffer,
} from './index.ts'
import { parsePairGrant, serializePairGrant } from './pair-grant.ts'

// Keys, signature and ciphertext come from Python's cryptography package and libsodium.
const offer: PairOffer = {
  v: '1',
  channelId: 'c1'.repeat(32),
  deviceId: 'd1'.repeat(16),
  signerPub: 'd04ab232742bb4ab3a1368bd4615e4e6d0224ab71a016baf8520a332c9778737',
  deviceIkPub: '204040e364c10f2bec9c1fe500a1cd4c247c89d650a01ed7e82caba867877c21',
  pairEphPub: '1cf579aba45a10ba1d1ef06d91fca2aa9ed0a1150515653155405d0b18cb9a67',
  expiry: 1700000000000,
  sigD2:
    'd7d576b35f8d577cc712127d35ec4538819e00452fe845321e5d2ed3e4e2476c73164cd786ada7d2e28db72414' +
    '5191554dff132eb95d08d2cdeb7cd8dbcf2002',
}
/**
 * The secret half belongs to `offer.pairEphPub`; without it the fixed ciphertext below could not
 * be opened.
 */
const pairEph = {
  secretKey: new Uint8Array(32).fill(0x77),
  publicKey: hexToBytes(offer.pairEphPub),
}
/**
 * The first 48 hex characters of `ciphertext` are the nonce; the encrypted grant and its 16-byte
 * tag follow.
 */
const sealed = {
  channelId: offer.channelId,
  d1EphPub: '219e4d800da968d2a5fcb009c784f4746c7138edb9ee4844b739e830b05cf424',
  ciphertext:
    '5858585858585858585858585858585858585858585858586d3a677e7f11364a4c7ee7d7aed3bdf8e760105eb6' +
    '598af71306265b16e42fdb3a8e8a0c7e3e2b4dad733e885114f9ec407625b3cf1072cc78cc57e9b7cd106ff418' +
    '38a45f763478617558106c6760941bf28460194cb3b8c9fab0974a3ef4f68428f6512e257e10c78e8f09b8c560' +
    'bc1ec23cb186584117e8a9748696d729641a7aa6db93979e51da112e74a6fc7134806a1ebed13b958118fbc173' +
    '353656c9469945e2597d49bde73c9f0019568ac0e03ac691411c845801f4d43bc8f41d9fd1e1fa0070b3ec66b3' +
    '50f64f86364155710fa03a06a79591941b1d6d778745482b77d3bb0ee21b',
}

/**
 * Parsing asks only that the keys and signatures are strings, so short ones will do. They differ
 * from one another so that a mix-up of two fields would show.
 */
const pairGrant = {
  did: 'did:vq:abababababababababababababababab',
  accountIkPub: 'a0',
  deviceCert: { deviceId: 'a1', ikPub: 'a2', did: 'a3', sigAcctIK: 'a4' },
  grant: { signerPub: 'a5', did: 'a6', sigAcctIK: 'a7' },
  appData: '数据',
}

describe('an offer to pair', () => {
  it('is signed by the new device', () => {
    const signerKey = {
      secretKey: new Uint8Array(32).fill(0x11),
      publicKey: hexToBytes(offer.signerPub),
    }
    // `createPairOffer` reads only the public half of `ik`.
    const ik = { publicKey: hexToBytes(offer.deviceIkPub) }
    const made = createPairOffer(signerKey, { deviceId: offer.deviceId, ik }, offer.expiry)

    // The channel id and the ephemeral key are drawn anew in each call, and the signature covers
    // both, so these three cannot be compared with fixed values.
    expect(made.offer).toEqual({
      ...offer,
      channelId: expect.stringMatching(/^[0-9a-f]{64}$/),
      pairEphPub: bytesToHex(made.pairEph.publicKey),
      sigD2: expect.any(String),
    })
    expect([verifyPairOffer(made.offer), verifyPairOffer(offer)]).toEqual([true, true])
  })

  // The first six rows alter a signed field or the key to verify with. The last two are a
  // signature of 63 bytes and one that is not hex: both must give false, not an exception.
  it.each([
    { channelId: 'c2'.repeat(32) },
    { deviceId: 'd2'.repeat(16) },
    { signerPub: offer.deviceIkPub },
    { deviceIkPub: offer.signerPub },
    { pairEphPub: offer.signerPub },
    { expiry: offer.expiry + 1 },
    { sigD2: offer.sigD2.slice(2) },
    { sigD2: 'signature' },
  ])('does not pass with another %o', (change) => {
    expect(verifyPairOffer({ ...offer, ...change })).toBe(false)
  })
})

describe('a grant to the new device', () => {
  it('opens with what the device kept of its offer', () => {
    // The fixed message proves agreement with the other implementations, which a round trip alone
    // could not: a mistake made in both sealing and opening would cancel out.
    expect(openPairGrant(sealed, pairEph, offer)).toEqual(pairGrant)
    expect(openPairGrant(sealPairGrant(pairGrant, offer), pairEph, offer)).toEqual(pairGrant)
  })

  // The channel id goes into the key derivation and the additional data, the device id into the
  // additional data only. Turning the last hex digit from b to a flips one bit of the tag. 48 hex
  // digits are just the 24-byte nonce, so that row and the empty one fail on length, before any
  // decryption.
  it.each([
    ['another channel', {}, { channelId: 'c2'.repeat(32) }, 'DECRYPT_FAILED'],
    ['another device', {}, { deviceId: 'd2'.repeat(16) }, 'DECRYPT_FAILED'],
    ['another sender', { d1EphPub: offer.pairEphPub }, {}, 'DECRYPT_FAILED'],
    ['a flipped bit', { ciphertext: sealed.ciphertext.replace(/b$/, 'a') }, {}, 'DECRYPT_FAILED'],
    ['a cut ciphertext', { ciphertext: sealed.ciphertext.slice(0, -2) }, {}, 'DECRYPT_FAILED'],
    ['a nonce alone', { ciphertext: sealed.ciphertext.slice(0, 48) }, {}, 'INVALID_INPUT'],
    ['nothing', { ciphertext: '' }, {}, 'INVALID_INPUT'],
  ])('does not open with %s', (_, message, change, code) => {
    // `openPairGrant` takes the channel id from the offer, not from the message, which is why the
    // channel row changes the offer.
    const open = () => openPairGrant({ ...sealed, ...message }, pairEph, { ...offer, ...change })
    expect(open).toThrow(failure(code))
  })
})

describe('the text of a grant', () => {
  const json =
    '{"did":"did:vq:abababababababababababababababab","accountIkPub":"a0","deviceCert":{"deviceId":"a1","ikPub":"a2","did":"a3","sigAcctIK":"a4"},"grant":{"signerPub":"a5","did":"a6","sigAcctIK":"a7"},"appData":"数据"}'

  it('has its fields in a fixed order, and no others', () => {
    expect(serializePairGrant({ ...pairGrant, more: 1 } as typeof pairGrant)).toEqual(
      utf8ToBytes(json),
    )
    const { appData: _, ...withoutData } = pairGrant
    expect(serializePairGrant(withoutData)).toEqual(
      utf8ToBytes(json.replace(',"appData":"数据"', '')),
    )
    // One unknown field sits at the top level and one inside `grant`; both have to disappear.
    expect(parsePairGrant(utf8ToBytes(json.replace('"grant":{', '"x":1,"grant":{"y":2,')))).toEqual(
      pairGrant,
    )
  })

  it('carries up to 16384 bytes of data', () => {
    // 1 + 3 × 5461 = 16384 bytes in only 5462 characters, so counting characters would let the
    // longer text below pass too.
    const appData = `a${'数'.repeat(5461)}`
    expect(parsePairGrant(serializePairGrant({ ...pairGrant, appData })).appData).toBe(appData)
    expect(() => serializePairGrant({ ...pairGrant, appData: `${appData}a` })).toThrow(
      failure('INVALID_INPUT'),
    )
  })

  // The error code is the same for these rows, so the message tells which check refused the text.
  // 'null' is valid JSON and gets past the parser; the missing-field check stops it.
  it.each([
    ['no JSON', json.slice(1), '反序列化失败'],
    ['no object', 'null', '缺少 did'],
    ['no account', json.replace('accountIkPub', 'ik'), '缺少 did'],
    ['no certificate', json.replace('deviceCert', 'cert'), '结构非法'],
    ['a key that is a number', json.replace('"a5"', '5'), '结构非法'],
    ['data that is null', json.replace('"数据"', 'null'), '必须为字符串'],
  ])('is refused with %s', (_, text, message) => {
    const parse = () => parsePairGrant(utf8ToBytes(text))
    expect(parse).toThrow(failure('INVALID_INPUT'))
    expect(parse).toThrow(message)
  })
})
