/** Groups of both kinds at their stores, and each account's index of them. */
export type { GroupRole, GroupType, MembershipOp } from './canonical.ts'
export { privacyCanon } from './canonical.ts'
export {
  createGroupGateway,
  createPrivacyGroupGateway,
  type GroupGateway,
  type PrivacyGroupGateway,
} from './gateways.ts'
export type { InviteTokenStatus, JoinApplication } from './group-invites.ts'
export type { GroupMember } from './group-members.ts'
export type { GroupRecord, NewGroup } from './group-records.ts'
export type { InviteExpiryState } from './invite-expiry.ts'
export type { MyGroupRef, MyPrivacyGroupRef } from './my-groups.ts'
export type { PrivacyInviteToken } from './privacy-invites.ts'
export type { PrivacyRosterMember } from './privacy-members.ts'
export type { NewPrivacyGroup, PrivacyGroupRecord } from './privacy-records.ts'
export type { GroupAboutUpdate, MemberStatus } from './wire.ts'
