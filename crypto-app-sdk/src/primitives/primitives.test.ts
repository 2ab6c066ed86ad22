/*
 * Compares the primitives with answers published in standards or produced by other
 * implementations, so that replacing a library cannot silently change a result. What a single
 * expected value cannot show has its own tests below the table: rejected signatures, a refused key
 * agreement and the bounds of the random source.
 */
import { expect, it } from 'vitest'
import { failure } from '../testing/failure.ts'
import {
  blake2b24,
  bytesToHex,
  ed25519PublicKey,
  ed25519PublicToX25519,
  ed25519SecretToX25519,
  ed25519Sign,
  ed25519Verify,
  generateX25519KeyPair,
  hexToBytes,
  hkdfSha256,
  hmacSha256,
  keccak256,
  randomBytes,
  salsaBoxKey,
  salsaSeal,
  sha256,
  utf8ToBytes,
  x25519SharedSecret,
} from './index.ts'

const abc = utf8ToBytes('abc')
const nonce = Uint8Array.from({ length: 24 }, (_, i) => i)

// RFC 8032, 7.1, second test.
const seed = hexToBytes('4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb')
/**
 * Belongs to `seed`: the table derives it from there, and the verification test uses it directly.
 */
const publicKey = hexToBytes('3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c')
/**
 * Made over the single byte 0x72, so that message has to go with it wherever it is used.
 */
const signature = hexToBytes(
  '92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da' +
    '085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00',
)

// The answers are computed while the table is built, before any test runs. A primitive that throws
// therefore breaks the loading of this file instead of failing its own row.
it.each([
  [
    'SHA-256 (FIPS 180)',
    sha256(abc),
    'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
  ],
  [
    'Keccak-256 (Ethereum)',
    keccak256(new Uint8Array()),
    'c5d2460186f7233c927e7db2dcc703c0e500b653ca82273b7bfad8045d85a470',
  ],
  [
    'HMAC-SHA256 (RFC 4231)',
    hmacSha256(utf8ToBytes('Jefe'), utf8ToBytes('what do ya want for nothing?')),
    '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843',
  ],
  [
    'HKDF-SHA256 (RFC 5869)',
    hkdfSha256(new Uint8Array(22).fill(0x0b), 42, undefined, ''),
    '8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8',
  ],
  ['BLAKE2b (Python)', blake2b24(abc), '56a17e38cc371a46b12c32f18e0c61de2a84e9c2555b114e'],
  ['an Ed25519 public key (RFC 8032)', ed25519PublicKey(seed), bytesToHex(publicKey)],
  [
    'an Ed25519 signature (RFC 8032)',
    ed25519Sign(Uint8Array.of(0x72), seed),
    bytesToHex(signature),
  ],
  [
    'an X25519 secret (RFC 7748)',
    x25519SharedSecret(
      hexToBytes('a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4'),
      hexToBytes('e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c'),
    ),
    'c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552',
  ],
  [
    'an Ed25519 secret key as X25519 key (libsodium)',
    ed25519SecretToX25519(new Uint8Array(32).fill(3)),
    '98aebbb178a551876bfaf8e1e530dac6aaf6c2ea1c8f8406a3ab37dfb40fbc65',
  ],
  [
    'an Ed25519 public key as X25519 key (libsodium)',
    ed25519PublicToX25519(
      hexToBytes('ed4928c628d1c2c6eae90338905995612959273a5c63f93636c14614ac8737d1'),
    ),
    '75e270df2952c57ba8367ba8618c178f9fe50db2799d304e74e918d985686146',
  ],
  [
    'the key of a box (libsodium)',
    salsaBoxKey(hexToBytes('58557580e1cd010d91e9b9bfbc8aeaf0045835ad240f5e4037a8ba0d1a50250e')),
    '7ec883b58bf2b5faae8cdbbf0f896560716f5ad96579cfdf6dea4a3924b3c8c2',
  ],
  [
    'XSalsa20-Poly1305 (libsodium)',
    salsaSeal(
      hexToBytes('7ec883b58bf2b5faae8cdbbf0f896560716f5ad96579cfdf6dea4a3924b3c8c2'),
      nonce,
      abc,
    ),
    'b17d757c0dd74713017897279a73ddb6881f2d',
  ],
])('gives the published answer for %s', (_, answer, expected) => {
  // Compared as hex, so that a mismatch shows up as two readable strings.
  expect(bytesToHex(answer)).toBe(expected)
})

it('verifies a signature for its message and key alone', () => {
  const message = Uint8Array.of(0x72)
  // A well-formed public key of another signer: it parses, so the check reaches the signature and
  // returns false instead of throwing.
  const other = hexToBytes('d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a')
  // One thing changes per call after the first: the message, the key, then the signature, cut to
  // 63 bytes. The short signature must yield false as well, not an exception.
  expect([
    ed25519Verify(signature, message, publicKey),
    ed25519Verify(signature, Uint8Array.of(0x73), publicKey),
    ed25519Verify(signature, message, other),
    ed25519Verify(signature.subarray(1), message, publicKey),
  ]).toEqual([true, false, false, false])
})

it('refuses a shared secret that everybody knows', () => {
  const { secretKey } = generateX25519KeyPair()
  // No error code is expected here, because `x25519SharedSecret` passes on Node's own error
  // without turning it into a `CryptoError`.
  expect(() => x25519SharedSecret(secretKey, new Uint8Array(32))).toThrow()
})

it('draws as many random bytes as asked for', () => {
  // Zero is a valid length and gives an empty array.
  expect(randomBytes(0)).toEqual(new Uint8Array())
  // Two honest draws of 32 bytes coincide with a chance of 2^-256, so a failure here means a
  // broken source.
  expect(randomBytes(32)).not.toEqual(randomBytes(32))
  // -1 is an integer but negative, 1.5 is positive but no integer: one value for each half of the
  // check.
  for (const length of [-1, 1.5]) {
    expect(() => randomBytes(length)).toThrow(failure('INVALID_INPUT'))
  }
})
