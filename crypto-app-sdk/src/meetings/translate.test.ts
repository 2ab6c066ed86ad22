/*
 * Pins the exact bytes that a device signs to have a text translated, with and without a named
 * provider, and the signatures over them. Whoever verifies a request must rebuild these bytes, so
 * a changed order, width or prefix would break it.
 */
import { expect, it } from 'vitest'
import { bytesToHex } from '../primitives/index.ts'
import { failure } from '../testing/failure.ts'
import {
  signThirdpartyTranslateRequest,
  signTranslateRequest,
  thirdpartyTranslateSignBytes,
  translateSignBytes,
} from './index.ts'

const signerKey = { secretKey: new Uint8Array(32).fill(0x11), publicKey: new Uint8Array(32) }
const did = new Uint8Array(16).fill(0xab)
const nonce = new Uint8Array(16).fill(0x0f)
/**
 * A bigint, as the time is written as 64 bits, more than a number holds exactly.
 */
const ts = 1_700_000_000_000n

// Written down field by field in Python, hashed and signed there.
it('signs a request to translate a text', () => {
  // After the prefix come the DID, the time with its high byte first, the nonce, both language
  // codes behind a length byte ("en" is 02656e), and 32 bytes of hash in place of the text.
  expect(bytesToHex(translateSignBytes(did, ts, nonce, 'en', 'zh', '你好'))).toBe(
    '6b657374726f3a7472616e736c6174653a7631abababababababababababababababab0000018bcfe568000f0f' +
      '0f0f0f0f0f0f0f0f0f0f0f0f0f0f02656e027a68670d9743542cae3ea7ebe36af56bd53648b0a1126162e78d81' +
      'a32934a711302e',
  )
  expect(bytesToHex(signTranslateRequest(signerKey, did, ts, nonce, 'en', 'zh', '你好'))).toBe(
    'b80f8dc87bfa2aaa076bda0be306c893c1a37df11af4488f3b46820434bc46e5721e9e6f06359140e5c8d38582' +
      '670da353b6c88a1d08af23dc96d293dc3e8b03',
  )
})

it('signs a request that names a provider', () => {
  const request = [did, ts, nonce, 'google', 'en', 'zh', '你好'] as const
  // The provider stands between nonce and languages with its own length byte, and the prefix
  // differs, so a signature for one kind of request does not fit the other.
  expect(bytesToHex(thirdpartyTranslateSignBytes(...request))).toBe(
    '6b657374726f3a74703a7472616e736c6174653a7631abababababababababababababababab0000018bcfe568' +
      '000f0f0f0f0f0f0f0f0f0f0f0f0f0f0f0f06676f6f676c6502656e027a68670d9743542cae3ea7ebe36af56bd5' +
      '3648b0a1126162e78d81a32934a711302e',
  )
  expect(bytesToHex(signThirdpartyTranslateRequest(signerKey, ...request))).toBe(
    '8cbe45e6ccb81979f977490b432b3704ba527ce9f13dfe681ac7f0ffb6a7fec802b77a91f255513dd3718c4d55' +
      'be5563889b5988f25b5718c874f358b6364301',
  )
})

it('has room for the longest language code and the last moment', () => {
  const bytes = translateSignBytes(did, 2n ** 64n - 1n, nonce, 'a'.repeat(255), '', '')
  // Prefix, DID, time, nonce, a length byte with 255 letters, the length byte of an empty code,
  // and the hash: 348 bytes.
  expect(bytes).toHaveLength(19 + 16 + 8 + 16 + 256 + 1 + 32)
  // The time starts at 19 + 16 = 35 and fills eight bytes, all ff here.
  expect(bytesToHex(bytes.subarray(35, 43))).toBe('f'.repeat(16))
})

// A length byte counts up to 255 bytes of UTF-8, not characters: 86 characters of three bytes make
// 258 and are refused.
it.each([
  ['a short DID', () => translateSignBytes(did.subarray(1), ts, nonce, 'en', 'zh', '')],
  ['a long nonce', () => translateSignBytes(did, ts, new Uint8Array(17), 'en', 'zh', '')],
  ['a time before 0', () => translateSignBytes(did, -1n, nonce, 'en', 'zh', '')],
  ['a time past 64 bits', () => translateSignBytes(did, 2n ** 64n, nonce, 'en', 'zh', '')],
  ['a long language code', () => translateSignBytes(did, ts, nonce, '语'.repeat(86), 'zh', '')],
  [
    'a long provider',
    () => thirdpartyTranslateSignBytes(did, ts, nonce, 'a'.repeat(256), 'en', 'zh', ''),
  ],
])('refuses %s', (_, build) => {
  expect(build).toThrow(failure('INVALID_INPUT'))
})
