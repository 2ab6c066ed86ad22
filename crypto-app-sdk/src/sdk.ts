import {
  deriveContentKey,
  deriveHintKey,
  generateWrapKey,
  openBackup,
  openHint,
  openThresholdShare,
  sealBackup,
  sealHint,
  shamirCombine,
  shamirSplit,
  thresholdEphSig,
  thresholdIndexOidc,
  thresholdIndexWallet,
  thresholdWalletChallenge,
} from './backup/index.ts'
import { bytesToFieldBE, bytesToFieldLE, fieldToHex } from './field.ts'
import { deriveRemarkKey, openMedia, openRemark, sealMedia, sealRemark } from './media/index.ts'

export const SDK_VERSION = '0.4.4'

const sdk = Object.freeze({
  bytesToFieldBE,
  bytesToFieldLE,
  fieldToHex,

  generateWrapKey,
  deriveContentKey,
  sealBackup,
  openBackup,
  deriveHintKey,
  sealHint,
  openHint,
  shamirSplit,
  shamirCombine,
  openThresholdShare,
  thresholdEphSig,
  thresholdIndexOidc,
  thresholdIndexWallet,
  thresholdWalletChallenge,

  deriveRemarkKey,
  sealRemark,
  openRemark,

  sealMedia,
  openMedia,
})

export type CryptoSdk = typeof sdk

/** Every operation in one record, for callers that hand the toolkit on. */
export const createCryptoSdk = (_config?: unknown): CryptoSdk => sdk
