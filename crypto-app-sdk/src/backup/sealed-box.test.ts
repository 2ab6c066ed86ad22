/*
 * Checks sealed boxes against two made by libsodium, then against one made here, and then damages
 * them. The refusals fall into two kinds: input shorter than 48 bytes is INVALID_INPUT, and
 * whatever is long enough but does not open is DECRYPT_FAILED.
 */
import { describe, expect, it } from 'vitest'
import { hexToBytes, utf8ToBytes } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import { sealedBoxOpen, sealedBoxSeal } from './index.ts'

const recipient = {
  secretKey: new Uint8Array(32).fill(0x33),
  publicKey: hexToBytes('7b0d47d93427f8311160781c7c733fd89f88970aef490d8aa0ee19a4cb8a1b14'),
}
/**
 * Keeps the recipient's public key, so the nonce comes out the same and only the shared secret is
 * wrong.
 */
const stranger = { ...recipient, secretKey: new Uint8Array(32).fill(0x34) }

// Made by libsodium's crypto_box_seal, as is the next one.
const sealed = hexToBytes(
  '166423a2399e941fc0df5ddff02a64fff60962b13b765fd99b0aed03576e42662b371a9c4e1f17ab0a69fe7f1d' +
    '728f561511b5da5ae7a4dfca',
)
/**
 * Exactly 48 bytes, a 32-byte key and a 16-byte tag around no plaintext: the shortest box that
 * passes the length check.
 */
const empty = hexToBytes(
  '5a10bfdbce08d9f1b3de97c378e0f0e7e311a46d0b95fc80e4d7e87069f8bc1515db9fc14e93e2f7ef34c454cc' +
    '7ce186',
)

describe('a sealed box', () => {
  it('opens for its recipient', () => {
    expect(sealedBoxOpen(recipient, sealed)).toEqual(utf8ToBytes('group key'))
    expect(sealedBoxOpen(recipient, empty)).toEqual(new Uint8Array())
  })

  it('is made in the same form', () => {
    // Each box has a new ephemeral key, so its bytes cannot be compared with a fixed value.
    const own = sealedBoxSeal(recipient.publicKey, utf8ToBytes('group key'))

    expect(own).toHaveLength(48 + 'group key'.length)
    expect(sealedBoxOpen(recipient, own)).toEqual(utf8ToBytes('group key'))
  })

  it.each([
    ['another recipient', stranger, sealed, 'DECRYPT_FAILED'],
    [
      'a flipped bit',
      recipient,
      sealed.map((byte, i) => (i === 50 ? byte ^ 1 : byte)),
      'DECRYPT_FAILED',
    ],
    ['a cut ciphertext', recipient, sealed.subarray(0, 52), 'DECRYPT_FAILED'],
    ['a sender key of low order', recipient, new Uint8Array(64), 'DECRYPT_FAILED'],
    ['a cut tag', recipient, sealed.subarray(0, 47), 'INVALID_INPUT'],
    ['nothing', recipient, new Uint8Array(), 'INVALID_INPUT'],
  ])('refuses %s', (_, box, damaged, code) => {
    expect(() => sealedBoxOpen(box, damaged)).toThrow(failure(code))
  })
})
