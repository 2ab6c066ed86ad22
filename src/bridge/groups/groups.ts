import type {
  ChatScope,
  TargetPage,
  TargetQuery,
  ThreadCommand,
  ThreadHandle,
} from '../chat/index.ts'
import type { AvatarsClient } from '../contract/avatars.ts'
import type {
  BridgeResult,
  Capability,
  DesktopSession,
  Page,
  ProductQueryHandle,
} from '../contract/records.ts'
import type { GroupCommand } from './group-chat.ts'
import type { GroupCreateCommand, GroupCreateScope, GroupCreateSnapshot } from './group-create.ts'
import type { GroupInfoCommand, GroupInfoScope, GroupInfoSnapshot } from './group-info.ts'
import type { GroupInviteCommand, GroupInviteSnapshot } from './group-invite.ts'
import type { GroupJoinCommand, GroupJoinScope, GroupJoinState } from './group-join.ts'
import type { GroupMediaCommand, GroupMediaSnapshot } from './group-media.ts'
import type {
  ContactCandidate,
  GroupMembersCommand,
  GroupMembersScope,
  GroupMembersSnapshot,
  RosterRow,
} from './group-members.ts'
import type { GroupNotesCommand, GroupNotesState } from './group-notes.ts'
import type { GroupThreadSnapshot, MentionCandidate } from './group-thread.ts'

export interface GroupCreateHandle
  extends ProductQueryHandle<GroupCreateSnapshot, GroupCreateCommand> {
  readonly session: DesktopSession
  readonly avatars: AvatarsClient
}

export interface GroupInfoHandle extends ProductQueryHandle<GroupInfoSnapshot, GroupInfoCommand> {
  readonly scope: GroupInfoScope
  readonly avatars: AvatarsClient
}

export interface GroupJoinHandle extends ProductQueryHandle<GroupJoinState, GroupJoinCommand> {
  readonly source: GroupJoinScope['source']
}

/** For a page of members or contacts whose names contain the text. */
export interface CandidateQuery {
  readonly query: string
  readonly cursor: string | null
}

export interface GroupMembersHandle
  extends ProductQueryHandle<GroupMembersSnapshot, GroupMembersCommand> {
  readonly scope: GroupMembersScope
  addCandidates(input: CandidateQuery): Promise<BridgeResult<Page<ContactCandidate>>>
  muteCandidates(input: CandidateQuery): Promise<BridgeResult<Page<RosterRow>>>
}

export interface GroupNotesHandle extends ProductQueryHandle<GroupNotesState, GroupNotesCommand> {
  readonly scope: ChatScope
}

export interface GroupMediaHandle
  extends ProductQueryHandle<GroupMediaSnapshot, GroupMediaCommand> {
  readonly scope: ChatScope
  retryThumbnail(key: string): Promise<BridgeResult>
}

export interface GroupInviteHandle
  extends ProductQueryHandle<GroupInviteSnapshot, GroupInviteCommand> {
  readonly scope: ChatScope
  targets(input: TargetQuery): Promise<BridgeResult<TargetPage>>
}

export type GroupThreadHandle = ThreadHandle<GroupThreadSnapshot, ThreadCommand | GroupCommand>

/** Whom a draft can mention. A thread has one lease, and the next ends it. */
export interface MentionLease {
  candidates(input: CandidateQuery): Promise<BridgeResult<Page<MentionCandidate>>>
  /** For the author of a message in a privacy group. */
  fromAuthor(input: { readonly senderKey: string }): Promise<BridgeResult<MentionCandidate>>
  close(): void
}

type Open<Input, Handle> = (input: Input) => Promise<BridgeResult<Handle>>

export interface GroupsClient {
  readonly capability: Capability
  readonly chat: Open<ChatScope, GroupThreadHandle>
  readonly create: Open<GroupCreateScope, GroupCreateHandle>
  readonly info: Open<GroupInfoScope, GroupInfoHandle>
}

/** `mentions` and `media` need the group's chat to be open. */
export interface GroupManagementClient {
  readonly mentions: Open<ChatScope, MentionLease>
  readonly join: Open<GroupJoinScope, GroupJoinHandle>
  readonly members: Open<GroupMembersScope, GroupMembersHandle>
  readonly notes: Open<ChatScope, GroupNotesHandle>
  readonly media: Open<ChatScope, GroupMediaHandle>
  readonly invite: Open<ChatScope, GroupInviteHandle>
}
