/** Keys and messages of groups, and who their members are to each other. */
export {
  anonSign,
  anonVerify,
  deriveGroupPseudonym,
  deriveIdenticonSeed,
  type GroupIdentity,
  generateGroupIdentity,
  openSealedBox,
  sealToBox,
} from './identity.ts'
export { type GroupKeyDist, openGroupKeyDist, sealGroupKeyDist } from './key-dist.ts'
export {
  addGroupKey,
  emptyKeyRing,
  type GroupKeyRing,
  pruneGroupKeys,
  selectGroupKey,
} from './key-ring.ts'
export { announcementKey, stepGroupKey } from './key-steps.ts'
export {
  generateGroupKey,
  groupMessageAad,
  openGroupMessage,
  sealGroupMessage,
} from './messages.ts'
