import { CryptoError } from '../errors.ts'
import { failingAs } from '../failing-as.ts'
import {
  aeadDecrypt,
  aeadEncrypt,
  bytesToHex,
  randomBytes,
  sha256,
  utf8ToBytes,
} from '../primitives/index.ts'

export const MEDIA_MAX_BYTES = 100 * 1024 * 1024

const MEDIA_AAD = utf8ToBytes('media:v1')

/** All that a receiver needs: where the object is, and how to open it. */
export interface MediaRef {
  ck: Uint8Array
  nonce: Uint8Array
  /** Of the ciphertext, in lowercase hex. The object is stored under it. */
  sha256: string
  /** Bytes of the plaintext. */
  size: number
}

/** Sealing the same plaintext again gives an object that nobody can link to the first. */
export function sealMedia(plaintext: Uint8Array): { ciphertext: Uint8Array; ref: MediaRef } {
  const size = plaintext.length
  if (size > MEDIA_MAX_BYTES) {
    throw new CryptoError(
      'INVALID_INPUT',
      `媒体明文 ${size}B 超过一次性加密上限 ${MEDIA_MAX_BYTES}B（分块流式后置）。`,
    )
  }
  const ck = randomBytes(32)
  const nonce = randomBytes(24)
  const ciphertext = aeadEncrypt(ck, nonce, plaintext, MEDIA_AAD)
  return { ciphertext, ref: { ck, nonce, sha256: bytesToHex(sha256(ciphertext)), size } }
}

/** Callers that rely on the reference's size compare it with the result themselves. */
export function openMedia(ciphertext: Uint8Array, ref: MediaRef): Uint8Array {
  if (bytesToHex(sha256(ciphertext)) !== ref.sha256) {
    throw new CryptoError(
      'MEDIA_DECRYPT_FAILED',
      '媒体密文哈希与 MediaRef.sha256 不符（取错对象 / 损坏 / 篡改）。',
    )
  }
  return failingAs('MEDIA_DECRYPT_FAILED', '媒体解密失败（错 CK / nonce 或密文被篡改）', () =>
    aeadDecrypt(ref.ck, ref.nonce, ciphertext, MEDIA_AAD),
  )
}
