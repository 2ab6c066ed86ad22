/*
 * Gathers the operations of the backup, identity, media, seeds and sessions modules into one
 * record. The record is built once, when the module loads, and `createCryptoSdk` hands out that
 * same object on each call. The functions go in as they were imported, without wrappers, so a call
 * through the record and a call by name run the same code.
 */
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
import {
  buildPreKeyBundle,
  generateAccountIk,
  generateDeviceKeys,
  generateSignerKey,
  signDeviceCert,
  signGrant,
  signPayload,
  verifyDeviceCert,
  verifyGrant,
  verifyPayloadSig,
  verifyPreKeyBundle,
  verifyProxySignature,
  verifySpkSig,
  wipeAccountIk,
} from './identity/index.ts'
import { deriveRemarkKey, openMedia, openRemark, sealMedia, sealRemark } from './media/index.ts'
import {
  bytesToFieldBE,
  bytesToFieldLE,
  didFromSeed,
  fieldToHex,
  generateEphemeralKey,
  generateRandomness,
  generateSalt,
  hashBytesToFieldWithLen,
  isValidDid,
  mimcHash,
  poseidon,
} from './seeds/index.ts'
import {
  initRatchet,
  openEnvelope,
  ratchetDecrypt,
  ratchetEncrypt,
  sealEnvelope,
  x3dhInitiate,
  x3dhRespond,
} from './sessions/index.ts'

export const SDK_VERSION = '0.4.4'

/**
 * Frozen because its callers share it: otherwise one that replaced an entry would change that
 * operation for all the others.
 */
const sdk = Object.freeze({
  generateEphemeralKey,
  generateRandomness,
  generateSalt,

  poseidon,
  mimcHash,
  bytesToFieldBE,
  bytesToFieldLE,
  hashBytesToFieldWithLen,
  fieldToHex,
  didFromSeed,
  isValidDid,

  generateAccountIk,
  generateSignerKey,
  wipeAccountIk,
  signGrant,
  verifyGrant,
  verifyProxySignature,
  signPayload,
  verifyPayloadSig,
  signDeviceCert,
  verifyDeviceCert,

  generateDeviceKeys,
  verifySpkSig,
  buildPreKeyBundle,
  verifyPreKeyBundle,
  x3dhInitiate,
  x3dhRespond,
  initRatchet,
  ratchetEncrypt,
  ratchetDecrypt,
  sealEnvelope,
  openEnvelope,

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

/**
 * Taken from the record itself, so an operation added there enters the type with its exact
 * signature.
 */
export type CryptoSdk = typeof sdk

/** Every operation in one record, for callers that hand the toolkit on. */
export const createCryptoSdk = (_config?: unknown): CryptoSdk => sdk
