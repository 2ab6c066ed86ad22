import type { GroupGateway, PrivacyGroupGateway } from '../../../gateways/index.ts'
import type { GroupState } from '../../message/chat/runtime/index.ts'
import type { GroupEngine } from '../engine.ts'
import type {
  AnnouncementState,
  ConversationKinds,
  createAnnouncedJoinState,
  GroupKeyring,
  GroupsStore,
  PrivacyGk,
} from '../records/index.ts'
import type {
  AnnouncementReader,
  AnnouncementService,
  GroupConversations,
  NormalGroupService,
} from '../services/index.ts'
import type { GroupTimeline, GroupTraffic, GroupTransport } from '../traffic/index.ts'
import type { GroupKeyRecoveryGate } from './recovery-gate.ts'

/** Announcements are sealed under keys of their own. */
type Announcements = Pick<AnnouncementState, 'getAnnouncement'> &
  Pick<
    AnnouncementReader,
    'acceptAnnouncementKey' | 'announcementKeyToShare' | 'applyAnnouncement'
  > &
  Pick<
    AnnouncementService,
    'refreshAnnouncement' | 'resealAnnouncementIfNeeded' | 'upgradeLegacyAnnouncement'
  >

interface KeyTimeline extends ConversationKinds, Pick<GroupTimeline, 'flushOutboxForGroup'> {
  addGroupConversation(...chat: Parameters<GroupConversations['addGroupConversation']>): unknown
}

interface MemberNames {
  /** What everybody may read of a member: never the user's own remark. Never fails. */
  memberLabel(did: string): Promise<string>
  /** Whatever an own device may call them, the user's remark too. Never fails. */
  memberNames(did: string): Promise<readonly string[]>
}

/** All that the groups' keys need of the account around them. */
export interface GroupKeyPorts {
  readonly engine: Pick<
    GroupEngine,
    | 'advanceSendHlc'
    | 'chatKv'
    | 'connected'
    | 'deps'
    | 'nextSeq'
    | 'pullPeerNow'
    | 'sameAccount'
    | 'sendPlaintext'
    | 'serverTimeNow'
    | 'session'
    | 'storeListDevices'
    | 'transport'
  >
  readonly gateway: GroupGateway
  readonly privacyGateway: PrivacyGroupGateway
  readonly groups: GroupsStore
  readonly keyring: GroupKeyring
  readonly gk: PrivacyGk
  readonly announcedJoins: ReturnType<typeof createAnnouncedJoinState>
  readonly announcements: Announcements
  readonly groupState: GroupState
  readonly timeline: KeyTimeline
  readonly people: MemberNames
  readonly services: Pick<NormalGroupService, 'confirmInviteApplication'>
  readonly wire: GroupTransport
  /** The same that the groups' state clears. */
  readonly keyRecoveryGate: GroupKeyRecoveryGate
  /** It is made with these keys, and so after them. */
  traffic(): Pick<
    GroupTraffic,
    'broadcastGroupSystem' | 'isRead' | 'privacyIdentityMatches' | 'pullGroup' | 'refreshGroupSubs'
  >
}
