import { createCipheriv, createDecipheriv } from 'node:crypto'
import { hchacha, xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { CryptoError } from '../errors.ts'
import { failingAs } from '../failing-as.ts'
import { asBytes, bytesToHex, concatBytes, hexToBytes } from './bytes.ts'
import { randomBytes } from './random.ts'
import { SIGMA, toWords } from './words.ts'

const NONCE_LENGTH = 24
const TAG_LENGTH = 16

/** From here on the native cipher wins back what its set-up costs. */
const NATIVE_FROM = 3072

/** XChaCha20 is ChaCha20 under a key and a nonce that come from the first 16 nonce bytes. */
function chachaParameters(key: Uint8Array, nonce: Uint8Array): [Uint8Array, Uint8Array] {
  if (key.length !== 32) throw new RangeError(`key of ${key.length} bytes`)
  if (nonce.length !== NONCE_LENGTH) throw new RangeError(`nonce of ${nonce.length} bytes`)
  const subkey = new Uint32Array(8)
  hchacha(SIGMA, toWords(key), toWords(nonce.subarray(0, 16)), subkey)
  return [new Uint8Array(subkey.buffer), concatBytes(new Uint8Array(4), nonce.subarray(16))]
}

/** XChaCha20-Poly1305: the ciphertext, then its tag of 16 bytes. */
export function aeadEncrypt(
  key: Uint8Array,
  nonce: Uint8Array,
  plaintext: Uint8Array,
  aad: Uint8Array = new Uint8Array(),
): Uint8Array {
  if (plaintext.length < NATIVE_FROM) return xchacha20poly1305(key, nonce, aad).encrypt(plaintext)
  const cipher = createCipheriv('chacha20-poly1305', ...chachaParameters(key, nonce), {
    authTagLength: TAG_LENGTH,
  })
  cipher.setAAD(aad, { plaintextLength: plaintext.length })
  const ciphertext = cipher.update(plaintext)
  cipher.final()
  return concatBytes(ciphertext, cipher.getAuthTag())
}

function decrypt(
  key: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  aad: Uint8Array,
): Uint8Array {
  if (ciphertext.length < NATIVE_FROM) return xchacha20poly1305(key, nonce, aad).decrypt(ciphertext)
  const decipher = createDecipheriv('chacha20-poly1305', ...chachaParameters(key, nonce), {
    authTagLength: TAG_LENGTH,
  })
  decipher.setAAD(aad, { plaintextLength: ciphertext.length - TAG_LENGTH })
  decipher.setAuthTag(ciphertext.subarray(-TAG_LENGTH))
  const plaintext = decipher.update(ciphertext.subarray(0, -TAG_LENGTH))
  decipher.final() // throws where the tag does not match
  return asBytes(plaintext)
}

export function aeadDecrypt(
  key: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  aad: Uint8Array = new Uint8Array(),
): Uint8Array {
  return failingAs('DECRYPT_FAILED', 'AEAD 解密失败（tag/AAD 不匹配或密文被篡改）', () =>
    decrypt(key, nonce, ciphertext, aad),
  )
}

/** One hex text of a fresh nonce and the ciphertext under it. */
export function sealHex(key: Uint8Array, plaintext: Uint8Array, aad?: Uint8Array): string {
  const nonce = randomBytes(NONCE_LENGTH)
  return bytesToHex(nonce) + bytesToHex(aeadEncrypt(key, nonce, plaintext, aad))
}

/** Opens what `sealHex` made; `tooShort` is the message for a text that holds no ciphertext. */
export function openHex(
  key: Uint8Array,
  sealed: string,
  aad: Uint8Array,
  tooShort: string,
): Uint8Array {
  const bytes = hexToBytes(sealed)
  if (bytes.length <= NONCE_LENGTH) throw new CryptoError('INVALID_INPUT', tooShort)
  return aeadDecrypt(key, bytes.subarray(0, NONCE_LENGTH), bytes.subarray(NONCE_LENGTH), aad)
}
