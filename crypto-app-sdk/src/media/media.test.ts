/*
 * Checks media objects and the account's own short texts against values sealed elsewhere, then by
 * sealing and opening anew. The failing cases also pin which error code and, for media, which of
 * the two checks refuses.
 */
import { describe, expect, it } from 'vitest'
import { bytesToHex, hexToBytes, utf8ToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  deriveRemarkKey,
  MEDIA_MAX_BYTES,
  openMedia,
  openRemark,
  sealMedia,
  sealRemark,
} from './index.ts'

// The sealed values come from libsodium, the keys and hashes from Python's cryptography and hashlib.
describe('a media object', () => {
  // 23 bytes: 7 of "picture" and a 16-byte tag. The size in the reference counts the plaintext
  // alone.
  const ciphertext = hexToBytes('61ae36f4c7a3bbad480713338d98e38d8e4c50619e041c')
  const ref = {
    ck: new Uint8Array(32).fill(0x23),
    nonce: new Uint8Array(24).fill(0x5a),
    sha256: '3cc14d3265178bcb5687a901497d6fdf16842bd481a8375003f28d9b5dcb3e5c',
    size: 7,
  }

  it('opens with its reference', () => {
    expect(openMedia(ciphertext, ref)).toEqual(utf8ToBytes('picture'))
  })

  it.each([0, 1, 8 * 1024 * 1024])('of %i bytes is sealed and opened', (size) => {
    const plaintext = new Uint8Array(size).fill(7)
    const sealed = sealMedia(plaintext)

    // Even an empty object has a ciphertext, the 16 bytes of its tag.
    expect([sealed.ref.size, sealed.ciphertext.length]).toEqual([size, size + 16])
    expect(Buffer.compare(openMedia(sealed.ciphertext, sealed.ref), plaintext)).toBe(0)
  })

  it('has a largest size', () => {
    // One byte over the limit is refused before any key is drawn or anything is encrypted.
    expect(() => sealMedia(new Uint8Array(MEDIA_MAX_BYTES + 1))).toThrow(failure('INVALID_INPUT'))
  })

  // The hash is compared before decryption, so the first five rows stop there and their message
  // names sha256. The last three leave the ciphertext and its hash intact and fail in decryption,
  // with the message that names CK.
  it.each([
    ['another hash', ciphertext, { sha256: 'a'.repeat(64) }, /sha256/],
    ['a hash in upper case', ciphertext, { sha256: ref.sha256.toUpperCase() }, /sha256/],
    ['a cut ciphertext', ciphertext.subarray(1), {}, /sha256/],
    ['a flipped bit', ciphertext.with(0, ciphertext[0] ^ 1), {}, /sha256/],
    ['no ciphertext', new Uint8Array(), {}, /sha256/],
    ['another key', ciphertext, { ck: new Uint8Array(32) }, /CK/],
    ['a short key', ciphertext, { ck: new Uint8Array(31) }, /CK/],
    ['a short nonce', ciphertext, { nonce: new Uint8Array(23) }, /CK/],
  ])('does not open with %s', (_, bytes, damaged, message) => {
    const open = () => openMedia(bytes, { ...ref, ...damaged })
    expect(open).toThrow(failure('MEDIA_DECRYPT_FAILED'))
    expect(open).toThrow(message)
  })
})

describe('a text of the account', () => {
  // The derivation reads the secret key alone, so the public half may be zeros.
  const ik = { secretKey: new Uint8Array(32).fill(0x11), publicKey: new Uint8Array(32) }
  const pdk = deriveRemarkKey(ik)
  const peer = 'ab'.repeat(16)
  // 24 bytes of nonce, then 22 bytes: 6 for the two characters in UTF-8 and 16 for the tag.
  const remark =
    '5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5b5bf7804877c9f4f9da61b7488fdc175e8505234c68f6' +
    '54'

  it('opens under the key that every device derives', () => {
    expect(bytesToHex(pdk)).toBe('fed0ca623442a7dc5c3ed013bec8d2fc414f29bc63de9da2c835cab2a0adbf7d')
    expect(openRemark(pdk, remark, peer)).toBe('小明')
    expect(openRemark(pdk, sealRemark(pdk, '小红', peer), peer)).toBe('小红')
  })

  // Text that can't hold a nonce and a tag, or is not hex, counts as invalid input; well-formed
  // text that fails to authenticate is a decryption failure. Turning the last digit from 4 to 5
  // flips a single bit of the tag, and 48 digits are exactly the nonce.
  it.each([
    ['for another peer', pdk, remark, 'cd'.repeat(16), 'REMARK_DECRYPT_FAILED'],
    ['with another key', new Uint8Array(32), remark, peer, 'REMARK_DECRYPT_FAILED'],
    ['with a flipped bit', pdk, remark.replace(/4$/, '5'), peer, 'REMARK_DECRYPT_FAILED'],
    ['of a nonce alone', pdk, remark.slice(0, 48), peer, 'INVALID_INPUT'],
    ['that is not hex', pdk, 'remark', peer, 'INVALID_INPUT'],
    ['that is empty', pdk, '', peer, 'INVALID_INPUT'],
  ])('does not open %s', (_, key, sealed, did, code) => {
    expect(() => openRemark(key, sealed, did)).toThrow(failure(code))
  })
})
