import type { GroupGateway, ServerClock } from '../../../../gateways/index.ts'
import type { GroupReading } from '../../membership.ts'
import type {
  AnnouncementState,
  createAnnouncedJoinState,
  createGroupAvatars,
  GroupKeyring,
  GroupNotes,
  GroupsStore,
  InviteCardState,
} from '../../records/index.ts'
import type { AccountPorts } from '../account.ts'
import type { AnnouncementReader } from '../announcements/reader.ts'
import type { GroupConversations } from '../conversations.ts'
import type { InviteKindPorts } from '../invites/invite-kind.ts'
import type { GroupInviteState } from '../invites/invite-state.ts'

/** All that normal groups need of the account around them. */
export interface NormalGroupPorts
  extends AccountPorts,
    GroupConversations,
    GroupReading,
    InviteKindPorts,
    Pick<ServerClock, 'serverTimeNow'>,
    Pick<
      GroupKeyring,
      | 'clearGroupKeyRing'
      | 'currentGroupKey'
      | 'heldGroupKeys'
      | 'lentGroupKeys'
      | 'putGroupKey'
      | 'putGroupKeys'
    >,
    Pick<
      GroupsStore,
      | 'getGroupMembers'
      | 'removeGroupMember'
      | 'removeMyGroup'
      | 'whenWritten'
      | 'setGroupMembers'
      | 'setMuteAllUntil'
      | 'upsertGroupMember'
      | 'upsertMyGroup'
      | 'setGroupDissolved'
      | 'setGroupEnding'
    >,
    Pick<ReturnType<typeof createAnnouncedJoinState>, 'baselineAnnouncedJoins'>,
    Pick<ReturnType<typeof createGroupAvatars>, 'setGroupAvatarRef'>,
    Pick<AnnouncementReader, 'applyAnnouncement'>,
    Pick<AnnouncementState, 'clearAnnouncement'>,
    Pick<InviteCardState, 'settlePendingInviteApplication'>,
    Pick<GroupInviteState, 'setGroupInviteExpiry'>,
    Pick<GroupNotes, 'clearGroupNote'> {
  readonly gateway: NormalGroupGateway
  /** Tells the whole group, or only this device where nothing can be sent. */
  broadcastGroupSystemMessage(groupId: string, text: string): unknown
  /** What everybody may read of a member: never the user's own remark. */
  memberLabel(did: string): Promise<string>
}

/** The store's side, under names that the service has too. */
export type NormalGroupGateway = Pick<
  GroupGateway,
  | 'createGroup'
  | 'dissolveGroup'
  | 'getGroup'
  | 'joinGroup'
  | 'leaveGroup'
  | 'listJoinApplications'
  | 'listMembers'
  | 'putInviteToken'
  | 'resolveJoinApplication'
  | 'submitJoinApplication'
  | 'setGroupMute'
  | 'updateGroup'
  | 'updateMembership'
  | 'upsertMyGroupRef'
  | 'checkGroupMember'
  | 'getMembership'
>
