/*
 * Holds the AEAD to known ciphertexts and checks that damaged input does not open. The short and
 * the long text fall on either side of the length at which `aead.ts` changes from noble to Node's
 * cipher, so both paths have to behave alike.
 */
import { describe, expect, it } from 'vitest'
import { failure } from '../testing/failure.ts'
import {
  aeadDecrypt,
  aeadEncrypt,
  bytesToHex,
  openHex,
  sealHex,
  sha256,
  utf8ToBytes,
} from './index.ts'

const key = new Uint8Array(32).fill(1)
const nonce = Uint8Array.from({ length: 24 }, (_, i) => i)
const aad = utf8ToBytes('aad')

// Long enough for the native cipher.
const long = Uint8Array.from({ length: 8000 }, (_, i) => i % 251)

/**
 * `with` returns a copy, so the shared ciphertext stays intact for the other rows.
 */
const flipped = (bytes: Uint8Array, at: number) => bytes.with(at, bytes[at] ^ 1)

it("gives libsodium's ciphertexts", () => {
  // With no plaintext, the output is the 16-byte tag alone.
  const empty = aeadEncrypt(key, nonce, new Uint8Array())
  expect(bytesToHex(empty)).toBe('697ae8d961db3bd8c9e5199c9c9aa06c')

  // Hashing the 8016 bytes of ciphertext and tag keeps the expected value to one line.
  const hash = sha256(aeadEncrypt(key, nonce, long, aad))
  expect(bytesToHex(hash)).toBe('74a278019141d2490fecaf99bfe5cd993fdd2737b0550754158db6f67163b97b')
})

describe.each([
  ['short', utf8ToBytes('a few words')],
  ['long', long],
])('a %s text', (_, plaintext) => {
  const ciphertext = aeadEncrypt(key, nonce, plaintext, aad)

  it('opens', () => {
    expect(aeadDecrypt(key, nonce, ciphertext, aad)).toEqual(plaintext)
  })

  // Keys and nonces of a wrong length must also surface as DECRYPT_FAILED, not as the RangeError
  // or library error underneath.
  it.each([
    ['with a flipped bit', key, nonce, flipped(ciphertext, 5), aad],
    ['with a flipped bit in the tag', key, nonce, flipped(ciphertext, ciphertext.length - 1), aad],
    ['cut short', key, nonce, ciphertext.subarray(0, -1), aad],
    ['shorter than a tag', key, nonce, ciphertext.subarray(0, 15), aad],
    ['of no bytes', key, nonce, new Uint8Array(), aad],
    ['under other data', key, nonce, ciphertext, utf8ToBytes('add')],
    ['under another key', key.with(0, 0), nonce, ciphertext, aad],
    ['under a key of another length', key.subarray(1), nonce, ciphertext, aad],
    ['under a nonce of another length', key, nonce.subarray(1), ciphertext, aad],
  ])('does not open %s', (_, ...damaged) => {
    expect(() => aeadDecrypt(...damaged)).toThrow(failure('DECRYPT_FAILED'))
  })
})

it('carries its nonce in front where it is one text', () => {
  const sealed = sealHex(key, aad, aad)
  // 48 digits of nonce and 2 × (3 + 16) = 38 of ciphertext and tag make 86.
  expect(sealed).toMatch(new RegExp(`^[0-9a-f]{${48 + 2 * (3 + 16)}}$`))
  expect(openHex(key, sealed, aad, '')).toEqual(aad)
  expect(() => openHex(key, sealed.slice(0, 48), aad, 'too short')).toThrow('too short')
})
