/** Getting an account back without a device that holds it. */
export {
  type AccountBackup,
  deriveContentKey,
  deriveHintKey,
  generateWrapKey,
  openBackup,
  openHint,
  sealBackup,
  sealHint,
  WRAP_KEY_LENGTH,
} from './account-backup.ts'
export { sealedBoxOpen, sealedBoxSeal } from './sealed-box.ts'
export { type ShamirShare, shamirCombine, shamirSplit } from './shamir.ts'
export {
  openThresholdShare,
  thresholdEphSig,
  thresholdIndexOidc,
  thresholdIndexWallet,
  thresholdWalletChallenge,
} from './threshold.ts'
