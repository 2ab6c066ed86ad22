/** What is kept of an account's groups, in its database, among its secrets and in its preferences. */
export { createAnnouncedJoinState } from './announced-joins.ts'
export type { AnnouncementText, GroupAnnouncement } from './announcement.ts'
export { type AnnouncementState, createAnnouncementState } from './announcement-state.ts'
export { type AvatarPreview, createGroupAvatars } from './group-avatars.ts'
export {
  createGroupDescriptionRemote,
  type GroupDescriptionPorts,
  type GroupDescriptionRemote,
} from './group-description.ts'
export { type ConversationKinds, type GroupKindPorts, groupKindOf } from './group-kind.ts'
export { createGroupNotes, GROUP_NOTE_MAX, type GroupNotes } from './group-notes.ts'
export { createGroupsStore, type GroupsStore, type GroupsStorePorts } from './groups-store.ts'
export {
  createInviteCardState,
  type InviteCardState,
  type InviteCardStatus,
} from './invite-cards.ts'
export { createGroupKeyring, GroupKeyConflictError, type GroupKeyring } from './keyring.ts'
export { createPrivacyGk, type GkState, type PrivacyGk } from './privacy-gk.ts'
export {
  createPrivacyInviteLinks,
  createPrivacyInviteVersionCleanup,
  type InviteWriteTicket,
  type PrivacyInviteLinks,
} from './privacy-invite-links.ts'
export {
  createPrivacyLeaveOutbox,
  decodePrivacyLeave,
  encodePrivacyLeave,
  type PrivacyLeave,
  type PrivacyLeaveOutbox,
  privacyAdmissionId,
} from './privacy-leaves.ts'
export { createPrivacyRoster, type PrivacyRosterPorts } from './privacy-roster.ts'
export { createGroupVisibleFrom } from './visible-from.ts'
