import { bytesToFieldBE, bytesToFieldLE, fieldToHex } from './field.ts'

export const SDK_VERSION = '0.4.4'

const sdk = Object.freeze({
  bytesToFieldBE,
  bytesToFieldLE,
  fieldToHex,
})

export type CryptoSdk = typeof sdk

/** Every operation in one record, for callers that hand the toolkit on. */
export const createCryptoSdk = (_config?: unknown): CryptoSdk => sdk
