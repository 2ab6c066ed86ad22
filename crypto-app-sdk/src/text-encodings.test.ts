/*
 * Checks both encoders and the base64url decoder on known pairs and on malformed text.
 */
import { expect, it } from 'vitest'
import { utf8ToBytes } from './primitives/index.ts'
import { failure } from './testing/failure.ts'
import { base32Encode, base64UrlDecode, base64UrlEncode } from './text-encodings.ts'

// RFC 4648, 10, without the filler.
it.each([
  ['', '', ''],
  ['f', 'my', 'Zg'],
  ['fo', 'mzxq', 'Zm8'],
  ['foo', 'mzxw6', 'Zm9v'],
  ['foob', 'mzxw6yq', 'Zm9vYg'],
  ['fooba', 'mzxw6ytb', 'Zm9vYmE'],
  ['foobar', 'mzxw6ytboi', 'Zm9vYmFy'],
])('writes "%s"', (text, base32, base64Url) => {
  const bytes = utf8ToBytes(text)
  expect([base32Encode(bytes), base64UrlEncode(bytes)]).toEqual([base32, base64Url])
  expect(base64UrlDecode(base64Url)).toEqual(bytes)
})

it('uses the two letters that are safe in a URL', () => {
  // The bits split into 111110, 111111 and 1111 padded to 111100: 62, 63 and 60. Below, `9` is 61,
  // whose extra bit is dropped.
  expect(base64UrlEncode(Uint8Array.of(0xfb, 0xff))).toBe('-_8')
  expect(base64UrlDecode('-_9')).toEqual(Uint8Array.of(0xfb, 0xff))
})

// The first fails by length, 5 % 4 being 1; the others reach the alphabet check.
it.each(['AAAAA', 'AA==', 'AA+A', 'AA A', 'AA\u{1f600}'])('refuses "%s"', (text) => {
  expect(() => base64UrlDecode(text)).toThrow(failure('INVALID_INPUT'))
})
