/*
 * Builds the exact bytes that a translation request is signed over, and signs them. Both layouts
 * open with a tag, a 16-byte did, a big-endian uint64 time and a 16-byte nonce, go on with
 * length-prefixed fields and end in the SHA-256 of the text. The tags differ, so a signature for
 * one kind of request does not fit the other.
 */
import { CryptoError } from '../errors.ts'
import { signPayload } from '../identity/index.ts'
import {
  concatBytes,
  type KeyPair,
  sha256,
  uint64ToBytes,
  utf8ToBytes,
} from '../primitives/index.ts'

const MAX_UINT64 = 2n ** 64n - 1n

function assert16(name: string, { length }: Uint8Array): void {
  if (length === 16) return
  throw new CryptoError('INVALID_INPUT', `${name} 必须为 16 字节，实为 ${length}。`)
}

function requestHead(tag: string, did: Uint8Array, tsMs: bigint, nonce: Uint8Array): Uint8Array {
  assert16('did', did)
  assert16('nonce', nonce)
  // `uint64ToBytes` keeps only the low 64 bits: without this check 2^64 would be signed as 0.
  if (tsMs < 0n || tsMs > MAX_UINT64) {
    throw new CryptoError('INVALID_INPUT', `ts 超出 uint64 范围：${tsMs}。`)
  }
  return concatBytes(utf8ToBytes(tag), did, uint64ToBytes(tsMs), nonce)
}

/**
 * One length byte, then the UTF-8 bytes: 'zh' becomes 02 7a 68. Without the prefix, 'ab' + 'c' and
 * 'a' + 'bc' would sign alike.
 */
const prefixed =
  (tooLong: string) =>
  (field: string): Uint8Array => {
    const bytes = utf8ToBytes(field)
    // Bytes count, not characters; a length of 256 would wrap to 0 in the prefix.
    if (bytes.length > 255) {
      throw new CryptoError('INVALID_INPUT', `${tooLong}（>255 字节）：${field}。`)
    }
    return concatBytes(Uint8Array.of(bytes.length), bytes)
  }

/** Of the text only the hash is signed. */
export const translateSignBytes = (
  did: Uint8Array,
  tsMs: bigint,
  nonce: Uint8Array,
  src: string,
  tgt: string,
  text: string,
): Uint8Array =>
  concatBytes(
    requestHead('kestro:translate:v1', did, tsMs, nonce),
    ...[src, tgt].map(prefixed('语种码过长')),
    sha256(utf8ToBytes(text)),
  )

export const signTranslateRequest = (
  signerKey: KeyPair,
  ...request: Parameters<typeof translateSignBytes>
): Uint8Array => signPayload(signerKey, translateSignBytes(...request))

/** For the service that hands the text on to a provider. */
export const thirdpartyTranslateSignBytes = (
  did: Uint8Array,
  tsMs: bigint,
  nonce: Uint8Array,
  provider: string,
  src: string,
  tgt: string,
  text: string,
): Uint8Array =>
  concatBytes(
    requestHead('kestro:tp:translate:v1', did, tsMs, nonce),
    ...[provider, src, tgt].map(prefixed('长度前缀字段过长')),
    sha256(utf8ToBytes(text)),
  )

export const signThirdpartyTranslateRequest = (
  signerKey: KeyPair,
  ...request: Parameters<typeof thirdpartyTranslateSignBytes>
): Uint8Array => signPayload(signerKey, thirdpartyTranslateSignBytes(...request))
