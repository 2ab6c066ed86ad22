import type { PrivacyGroupGateway, ServerClock } from '../../../../gateways/index.ts'
import type { Kv } from '../../../../storage/index.ts'
import type { RemarkKeyStore } from '../../../identity/device/index.ts'
import type { GroupReading } from '../../membership.ts'
import type {
  AnnouncementState,
  createGroupAvatars,
  GroupKeyring,
  GroupNotes,
  GroupsStore,
  PrivacyGk,
  PrivacyInviteLinks,
} from '../../records/index.ts'
import type { AccountPorts } from '../account.ts'
import type { AnnouncementReader } from '../announcements/reader.ts'
import type { GroupConversations } from '../conversations.ts'
import type { InviteKindPorts } from '../invites/invite-kind.ts'

/** All that privacy groups need of the account around them. */
export interface PrivacyGroupPorts
  extends AccountPorts,
    GroupConversations,
    GroupReading,
    InviteKindPorts,
    Pick<ServerClock, 'serverTimeNow'>,
    Pick<
      PrivacyGk,
      | 'loadGk'
      | 'putGk'
      | 'clearGk'
      | 'clearMySignPub'
      | 'hydrateMySignPub'
      | 'getGroupOwnerAnon'
      | 'putGroupOwnerAnon'
      | 'matchesPrivacyAdmission'
      | 'privacyLeaves'
    >,
    Pick<GroupKeyring, 'putGroupKey' | 'clearGroupKeyRing'>,
    Pick<GroupsStore, 'upsertMyGroup' | 'removeMyGroup' | 'setGroupDissolved' | 'whenWritten'>,
    Pick<ReturnType<typeof createGroupAvatars>, 'setGroupAvatarRef'>,
    Pick<AnnouncementReader, 'applyAnnouncement'>,
    Pick<AnnouncementState, 'clearAnnouncement'>,
    Pick<GroupNotes, 'clearGroupNote'>,
    Pick<PrivacyInviteLinks, 'capturePrivacyInviteLinkWrite' | 'savePrivacyInviteLink'>,
    Pick<RemarkKeyStore, 'loadRemarkPdk'> {
  kvSet: Kv['set']
  kvRemove: Kv['remove']
  /**
   * Sends again what this device wrote to a conversation since then under another key than this one,
   * which nobody took from it any more.
   */
  repeatUnheard(convId: string, signPub: string, since: number): void
  /** Tells the account's other devices that it has left. */
  notifyPrivacyLeave(did: string, groupId: string, admissionId: string): Promise<unknown>
  readonly gateway: PrivacyServiceGateway
}

/** The store's side, under names that the service has too. */
export type PrivacyServiceGateway = Pick<
  PrivacyGroupGateway,
  | 'checkPrivacyMember'
  | 'createPrivacyGroup'
  | 'dissolvePrivacyGroup'
  | 'getPrivacyGroup'
  | 'leavePrivacyGroup'
  | 'listMyPrivacyGroups'
  | 'makeInviteToken'
  | 'registerAnonMember'
  | 'updatePrivacyGroup'
  | 'upsertMyPrivacyGroupRef'
>
