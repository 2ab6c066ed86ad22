/** Groups and privacy groups. */
export { type GroupCommand, parseGroupChatRequest } from './group-chat.ts'
export {
  type GroupCreateCommand,
  type GroupCreateProgress,
  type GroupCreateScope,
  type GroupCreateSnapshot,
  type GroupPickerContact,
  parseGroupCreateRequest,
} from './group-create.ts'
export {
  type GroupEntries,
  type GroupEntry,
  type GroupInfoCommand,
  type GroupInfoDraft,
  type GroupInfoEditor,
  type GroupInfoFailures,
  type GroupInfoField,
  type GroupInfoProfile,
  type GroupInfoScope,
  type GroupInfoSnapshot,
  type GroupRole,
  parseGroupInfoRequest,
} from './group-info.ts'
export {
  type GroupInviteCommand,
  type GroupInviteSnapshot,
  type InviteExpiryChoice,
  type InviteExpiryEditor,
  type InviteExpiryView,
  type InviteLinkView,
  parseGroupInviteRequest,
} from './group-invite.ts'
export {
  type GroupJoinCommand,
  type GroupJoinPreview,
  type GroupJoinScope,
  type GroupJoinState,
  parseGroupJoinRequest,
} from './group-join.ts'
export {
  type GroupFileRow,
  type GroupLinkRow,
  type GroupMediaCommand,
  type GroupMediaItem,
  type GroupMediaMonth,
  type GroupMediaRequest,
  type GroupMediaScope,
  type GroupMediaSnapshot,
  parseGroupMediaRequest,
} from './group-media.ts'
export {
  type ContactCandidate,
  type GroupExit,
  type GroupMembersCommand,
  type GroupMembersOperation,
  type GroupMembersScope,
  type GroupMembersSnapshot,
  type GroupModeration,
  type JoinRequestRow,
  parseGroupMembersRequest,
  type RosterRow,
} from './group-members.ts'
export {
  type GroupAnnouncement,
  type GroupNotesCommand,
  type GroupNotesEditor,
  type GroupNotesState,
  parseGroupNotesRequest,
} from './group-notes.ts'
export type {
  ComposerMention,
  GroupAuthor,
  GroupHeader,
  GroupThreadEntry,
  GroupThreadSnapshot,
  MentionCandidate,
  MentionSpan,
  SendPermission,
} from './group-thread.ts'
export type {
  CandidateQuery,
  GroupManagementClient,
  GroupMediaHandle,
  GroupsClient,
  GroupThreadHandle,
  MentionLease,
} from './groups.ts'
export {
  GROUP_ANNOUNCEMENT_MAX_LENGTH,
  GROUP_DESCRIPTION_MAX_LENGTH,
  GROUP_INVITE_MAX_DAYS,
  GROUP_JOIN_MESSAGE_MAX_LENGTH,
  GROUP_MAX_SELECTED_CONTACTS,
  GROUP_MEMBER_CAP,
  GROUP_NAME_MAX_LENGTH,
} from './limits.ts'
