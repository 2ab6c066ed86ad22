/** The groups of an account: what it keeps of them, and how it takes part in them. */
export { createGroupEngine, type GroupEngine, type GroupSender, groupSenderOf } from './engine.ts'
export { firstReadableEpoch } from './key-chain.ts'
export {
  type GroupKey,
  type GroupKind,
  type GroupMember,
  type MyGroup,
  PERMANENT_UNTIL,
  type PrivacyGroupIdentity,
} from './membership.ts'
export { pendingGroupWork } from './pending-group-work.ts'
export * from './records/index.ts'
