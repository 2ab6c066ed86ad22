/*
 * Seals bytes to an X25519 public key and opens them again, in the form of libsodium's sealed box:
 * ephemeral public key first, then tag and ciphertext.
 */
import { CryptoError } from '../errors.ts'
import { failingAs } from '../failing-as.ts'
import {
  blake2b24,
  concatBytes,
  generateX25519KeyPair,
  type KeyPair,
  salsaBoxKey,
  salsaOpen,
  salsaSeal,
  x25519SharedSecret,
} from '../primitives/index.ts'

const KEY_LENGTH = 32
const MIN_LENGTH = KEY_LENGTH + 16

/**
 * Never sent: both sides compute it from the two public keys, in this order.
 */
const nonceOf = (ephemeral: Uint8Array, recipient: Uint8Array): Uint8Array =>
  blake2b24(concatBytes(ephemeral, recipient))

/** A NaCl box from a key that is used once: nobody can tell who made it, not even the recipient. */
export function sealedBoxSeal(recipient: Uint8Array, plaintext: Uint8Array): Uint8Array {
  const { secretKey, publicKey } = generateX25519KeyPair()
  const key = salsaBoxKey(x25519SharedSecret(secretKey, recipient))
  return concatBytes(publicKey, salsaSeal(key, nonceOf(publicKey, recipient), plaintext))
}

export function sealedBoxOpen({ secretKey, publicKey }: KeyPair, sealed: Uint8Array): Uint8Array {
  // Stays outside failingAs, which would turn INVALID_INPUT into DECRYPT_FAILED. 47 bytes are
  // refused here, while 48 may hold an empty plaintext.
  if (sealed.length < MIN_LENGTH) {
    throw new CryptoError(
      'INVALID_INPUT',
      `SealedBox 长度非法：${sealed.length}（至少 32B 公钥 + 16B tag）。`,
    )
  }
  return failingAs('DECRYPT_FAILED', 'SealedBox 解封失败（错私钥 / 篡改）', () => {
    const ephemeral = sealed.subarray(0, KEY_LENGTH)
    const key = salsaBoxKey(x25519SharedSecret(secretKey, ephemeral))
    return salsaOpen(key, nonceOf(ephemeral, publicKey), sealed.subarray(KEY_LENGTH))
  })
}
