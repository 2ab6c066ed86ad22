/** The one place that chooses an implementation for each primitive. Nothing above names a library. */
export { aeadDecrypt, aeadEncrypt, openHex, sealHex } from './aead.ts'
export {
  bytesToHex,
  bytesToUtf8,
  concatBytes,
  hexToBytes,
  uint64ToBytes,
  utf8ToBytes,
} from './bytes.ts'
export { blake2b24, hkdfSha256, hmacSha256, keccak256, sha256 } from './hashes.ts'
export {
  ed25519PublicKey,
  ed25519PublicToX25519,
  ed25519SecretToX25519,
  ed25519Sign,
  ed25519Verify,
  generateEd25519KeyPair,
  generateX25519KeyPair,
  type KeyPair,
  x25519SharedSecret,
} from './keys.ts'
export { randomBytes } from './random.ts'
export { salsaBoxKey, salsaOpen, salsaSeal } from './salsa.ts'
