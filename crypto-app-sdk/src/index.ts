/** The messenger's own cryptographic toolkit: synchronous, without storage, clock or network. */
export {
  type AccountBackup,
  deriveContentKey,
  deriveHintKey,
  generateWrapKey,
  openBackup,
  openHint,
  openThresholdShare,
  type ShamirShare,
  sealBackup,
  sealHint,
  shamirCombine,
  shamirSplit,
  thresholdEphSig,
  thresholdIndexOidc,
  thresholdIndexWallet,
  thresholdWalletChallenge,
  WRAP_KEY_LENGTH,
} from './backup/index.ts'
export { CryptoError, type CryptoErrorCode } from './errors.ts'
export { BN254_FIELD_PRIME, bytesToFieldBE, bytesToFieldLE, fieldToHex } from './field.ts'
export {
  deriveRemarkKey,
  MEDIA_MAX_BYTES,
  type MediaRef,
  openMedia,
  openRemark,
  sealMedia,
  sealRemark,
} from './media/index.ts'
export { type KeyPair, randomBytes } from './primitives/index.ts'
export { type CryptoSdk, createCryptoSdk, SDK_VERSION } from './sdk.ts'
