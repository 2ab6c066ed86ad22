/** What an account does with its groups, and what its stores say of them. */
export type { AccountPorts } from './account.ts'
export {
  openAnnouncement,
  packAnnounceEnc,
  sealAnnouncement,
  unpackAnnounceEnc,
} from './announcements/envelope.ts'
export {
  type AnnouncementReader,
  type AnnouncementReaderPorts,
  createAnnouncementReader,
} from './announcements/reader.ts'
export {
  type AnnouncementRefresh,
  type AnnouncementService,
  type AnnouncementServicePorts,
  createAnnouncementService,
} from './announcements/service.ts'
export type { GroupConversations } from './conversations.ts'
export { createGroupFromForm, type GroupCreationPorts, type GroupFormInput } from './creation.ts'
export { confirmGroupExit } from './group-exit.ts'
export {
  createGroupInviteExpiry,
  type GroupInviteExpiry,
  type InviteExpiryPorts,
  type InviteExpiryTarget,
} from './invites/invite-expiry.ts'
export {
  createGroupInviteJoin,
  type GroupInviteJoinInput,
  type GroupInviteJoinPorts,
  type GroupInvitePreview,
  isInviteInvalidError,
  isMemberForInviteCard,
  isPublicGroupInviteValid,
} from './invites/invite-join.ts'
export {
  createGroupInviteLoader,
  type GroupInviteInfo,
  type InviteLoaderPorts,
  type InviteLoadRequest,
} from './invites/invite-loader.ts'
export {
  createGroupInviteState,
  effectiveInviteExpiry,
  type GroupInviteState,
} from './invites/invite-state.ts'
export { createMemberLabel, createMemberNames } from './member-label.ts'
export { createGroupMuteRules } from './mute-rules.ts'
export { MEMBER_CAP, newGroupId } from './new-group-id.ts'
export {
  createNormalGroupService,
  type GroupMetaPatch,
  type NewNormalGroup,
  type NormalGroupService,
} from './normal/normal-group.ts'
export type { NormalGroupGateway, NormalGroupPorts } from './normal/ports.ts'
export type { GroupRefreshResult } from './normal/refresh.ts'
export { CREATION_NOTICE } from './privacy/entry.ts'
export type { PrivacyVerdict } from './privacy/membership.ts'
export type { PrivacyGroupPorts, PrivacyServiceGateway } from './privacy/ports.ts'
export {
  createPrivacyGroupService,
  type PrivacyGroupService,
  type PrivacyMetaPatch,
} from './privacy/privacy-group.ts'
export {
  createSocialRestore,
  type RestoreOptions,
  type SocialRestorePorts,
} from './restore/social-restore.ts'
export { startVisibleGroupRefresh, type VisibleRefreshPorts } from './restore/visible-refresh.ts'
export { createGroupUiCommands, type GroupUiPorts } from './ui-commands.ts'
