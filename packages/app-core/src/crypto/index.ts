/** The cryptographic toolkit as the core sees it, with what the core seals for its own purposes. */
import { createCryptoSdk } from '@quorl/crypto-app-sdk'

// All of it, on purpose: the toolkit names its surface itself.
export * from '@quorl/crypto-app-sdk'
export {
  anonSign as anonSignCanonical,
  anonVerify as anonVerifyCanonical,
  deriveGroupPseudonym as pseudonymOf,
  deriveRemarkKey as deriveRemarkPdk,
  generateGroupIdentity as genGk,
  generateGroupKey as newGroupKey,
  openSealedBox as openGroupKeyWith,
  sealToBox as sealGroupKeyTo,
} from '@quorl/crypto-app-sdk'
export {
  openContactRemark,
  openSettingsBlob,
  sealContactRemark,
  sealSettingsBlob,
} from './account-data.ts'
export { openGroupText, openMyGk, privacyGkAad, sealGroupText, sealMyGk } from './groups.ts'

export const crypto = createCryptoSdk()

/** Tells that no substitute for tests is in use. */
export const CRYPTO_IS_MOCK = false
