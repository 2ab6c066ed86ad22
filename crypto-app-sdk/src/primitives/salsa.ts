import { hsalsa, xsalsa20poly1305 } from '@noble/ciphers/salsa.js'
import { SIGMA, toWords } from './words.ts'

/** The key of a NaCl box: HSalsa20 of the X25519 output and 16 zero bytes. */
export function salsaBoxKey(sharedSecret: Uint8Array): Uint8Array {
  const key = new Uint32Array(8)
  hsalsa(SIGMA, toWords(sharedSecret), new Uint32Array(4), key)
  return new Uint8Array(key.buffer)
}

/** XSalsa20-Poly1305 as in NaCl: the tag of 16 bytes, then the ciphertext. */
export const salsaSeal = (key: Uint8Array, nonce: Uint8Array, plaintext: Uint8Array): Uint8Array =>
  xsalsa20poly1305(key, nonce).encrypt(plaintext)

export const salsaOpen = (key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array): Uint8Array =>
  xsalsa20poly1305(key, nonce).decrypt(sealed)
