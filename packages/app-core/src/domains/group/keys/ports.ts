import type { GroupGateway, GroupRecord, PrivacyGroupGateway } from '../../../gateways/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { GroupState } from '../../message/chat/runtime/index.ts'
import type { GroupEngine } from '../engine.ts'
import type { GroupKey, GroupReading } from '../membership.ts'
import type {
  AnnouncementState,
  createAnnouncedJoinState,
  GroupKeyring,
  GroupKindPorts,
  GroupsStore,
  PrivacyGk,
} from '../records/index.ts'
import type { GroupTransport } from '../traffic/index.ts'
import type { GroupKeyRecoveryGate } from './recovery-gate.ts'

type AnnouncedJoins = ReturnType<typeof createAnnouncedJoinState>

/** What the keys' ways have to do with announcements, which are sealed under keys of their own. */
export interface AnnouncementWork {
  /** Seals an announcement again that only those can open who were there when it was written. */
  upgradeLegacyAnnouncement(ownDid: string, groupId: string, isPrivacy: boolean): Promise<unknown>
  resealAnnouncementIfNeeded(ownDid: string, groupId: string, isPrivacy: boolean): Promise<unknown>
  applyAnnouncement(
    ownDid: string,
    groupId: string,
    group: Pick<GroupRecord, 'announcementEnc' | 'metaVersion'>,
  ): Promise<unknown>
  refreshAnnouncement(ownDid: string, groupId: string, isPrivacy: boolean): Promise<unknown>
  announcementKeyToShare(ownDid: string, groupId: string): Promise<GroupKey | undefined>
  /** Whether it was taken. */
  acceptAnnouncementKey(
    ownDid: string,
    groupId: string,
    epoch: number,
    key: Uint8Array,
  ): Promise<boolean>
}

/** What groups' messages do that keys depend on, or that depends on keys. */
export interface TrafficWork extends GroupReading {
  /** Whether the account is still in the group, under this signing key. */
  privacyIdentityMatches(self: DeviceSession, groupId: string, signPubHex: string): Promise<boolean>
  /** False where it could not run. */
  pullGroup(groupId: string): Promise<unknown>
  refreshGroupSubs(): void
  broadcastGroupSystem(groupId: string, text: string): Promise<unknown>
}

/** All that the groups' keys need of the account around them. */
export interface GroupKeyPorts
  extends GroupEngine,
    Pick<
      GroupState,
      | 'keyRecovery'
      | 'recoverSinceKey'
      | 'clearKeyRecovery'
      | 'appliedKeyRecovery'
      | 'privacyKeyUpdateSeenAt'
    >,
    Pick<
      GroupsStore,
      | 'allMyGroups'
      | 'getMyGroup'
      | 'upsertMyGroup'
      | 'removeMyGroup'
      | 'getGroupMembers'
      | 'setGroupRecovering'
      | 'setGroupDissolved'
    >,
    Pick<
      GroupKeyring,
      'readGroupKeys' | 'putGroupKeys' | 'putOwnersGroupKey' | 'lendGroupKey' | 'clearGroupKeyRing'
    >,
    Pick<PrivacyGk, 'loadGk' | 'clearGk' | 'clearMySignPub' | 'getGroupOwnerAnon'>,
    Pick<AnnouncedJoins, 'hasAnnouncedJoin' | 'markAnnouncedJoin'>,
    GroupKindPorts,
    Pick<
      GroupGateway,
      'getGroup' | 'getMembership' | 'listMembers' | 'checkGroupMember' | 'rekeyGroup'
    >,
    Pick<
      PrivacyGroupGateway,
      | 'getPrivacyGroup'
      | 'getPrivacyRoster'
      | 'cachedPrivacyRoster'
      | 'checkPrivacyMember'
      | 'removePrivacyMember'
      | 'rekeyPrivacyGroup'
    >,
    Pick<AnnouncementState, 'getAnnouncement'>,
    AnnouncementWork,
    TrafficWork {
  readonly wire: GroupTransport
  /** The same that the groups' state clears. */
  readonly keyRecoveryGate: GroupKeyRecoveryGate

  /** The texts that waited for the group's key can go. */
  flushOutboxForGroup(groupId: string): Promise<unknown>
  /** Turns an application that was accepted into a row of the conversation. */
  confirmInviteApplication(ownDid: string, groupId: string, groupName: string): Promise<unknown>
  /** A conversation that is there already stays as it is. */
  addGroupConversation(groupId: string, name: string): unknown
  /** What everybody may read of a member: never the user's own remark. Never fails. */
  memberLabel(did: string): Promise<string>
  /** Whatever an own device may call them, the user's remark too. Never fails. */
  memberNames(did: string): Promise<readonly string[]>
}
