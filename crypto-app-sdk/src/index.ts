/** The messenger's own cryptographic toolkit: synchronous, without storage, clock or network. */
export { CryptoError, type CryptoErrorCode } from './errors.ts'
export { BN254_FIELD_PRIME, bytesToFieldBE, bytesToFieldLE, fieldToHex } from './field.ts'
export { type KeyPair, randomBytes } from './primitives/index.ts'
export { type CryptoSdk, createCryptoSdk, SDK_VERSION } from './sdk.ts'
