/** The groups of an account: what it keeps of them, and how it takes part in them. */
export { createGroupEngine, type GroupEngine, type GroupSender, groupSenderOf } from './engine.ts'
export { firstReadableEpoch } from './key-chain.ts'
export type {
  GroupKey,
  GroupKind,
  GroupMember,
  MyGroup,
  PrivacyGroupIdentity,
} from './membership.ts'
export { pendingGroupWork } from './pending-group-work.ts'
export * from './records/index.ts'
