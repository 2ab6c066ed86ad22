import type { GroupGateway, PrivacyGroupGateway } from '../../../gateways/index.ts'
import type { Message } from '../../../lib/proto/index.ts'
import type { CallPorts, GroupState } from '../../message/chat/runtime/index.ts'
import type { MessageMutations, ReceiptApplication } from '../../message/flows/index.ts'
import type { MessageState, MessageStorage } from '../../message/timeline/index.ts'
import type { PrivacyPushBinding } from '../../push/index.ts'
import type { GroupEngine } from '../engine.ts'
import type { GroupKind } from '../membership.ts'
import type {
  createGroupVisibleFrom,
  GroupKeyring,
  GroupKindPorts,
  GroupsStore,
  PrivacyGk,
} from '../records/index.ts'
import type { LearntTimes } from './learnt-times.ts'
import type { PrivacyKeyReq } from './privacy-transport.ts'
import type { GroupRows, SystemRecords } from './rows.ts'
import type { AnnouncementKey, MeetingRecord } from './text-frames.ts'
import type { GroupTransport } from './transport.ts'

/** What the groups' keys do when a message needs one, or brings one. */
export interface KeyWork {
  /** Fails while somebody who was removed has the key under which the account would write. */
  shutOutRemoved(groupId: string, kind: GroupKind): Promise<void>
  /** Completes when those who have joined meanwhile can read what is written. Never fails. */
  awaitNewcomers(groupId: string, kind: GroupKind): Promise<void>
  /** Somebody was heard to come to the group. */
  noteArrival(groupId: string): void
  /** Nobody has listened for a while: somebody may have come unheard to any group. */
  noteAbsence(): void
  /** The account goes, or gets another connection. */
  forgetStores(): void
  /** Another device of the account has told the group something. */
  noteOwnNotice(groupId: string, text: string, keyEpoch: number): void
  /** The account goes, and gives out no more keys. */
  forgetLaterDebts(): void
  /** Asks for the normal group's keys, or for that of one epoch. Rarely, however often it is called. */
  recoverMissingGroupKey(groupId: string, epoch?: number): Promise<unknown>
  /** 'wait' where nobody can tell yet whether its sender may give out keys. */
  claimPrivacyKeyUpdate(message: Message, repull: boolean): Promise<'wait' | undefined>
  answerPrivacyKeyReq(message: Message, request: PrivacyKeyReq, isLive: boolean): unknown
  /** Asks the privacy group for its keys. Rarely, however often it is called. */
  maybeSendPrivacyKeyReq(groupId: string): unknown
  /** A key of the privacy group has gone out: a device that has none asks again. */
  repeatPrivacyKeyReq(groupId: string): void
  distributePrivacyGroupKey(groupId: string): Promise<unknown>
  ownerRekeyPrivacyIfMissing(groupId: string): Promise<unknown>
  /** The group has a key that this device was not given: perhaps the account was removed. */
  detectPrivacyKickedOnce(groupId: string, keyEpoch: number): Promise<unknown>
  takePrivacyAnnouncementKey(groupId: string, key: AnnouncementKey): Promise<unknown>
  /** Notes from which epoch on this device's keys of a privacy group follow each other. */
  markPrivacyKeyStep(groupId: string, epoch: number): Promise<unknown>
}

/** What the groups' services do beside a pull. */
export interface ServiceWork {
  refreshGroupState(groupId: string, ownDid?: string): Promise<unknown>
  /** Tells the account's other devices which privacy groups it has left. */
  flushPrivacyLeaves(ownDid: string): Promise<unknown>
}

/** How the account's conversations take what its groups say. */
export interface GroupTimeline
  extends GroupRows,
    Pick<SystemRecords, 'appendLocalGroupSystemMessage'>,
    Pick<MessageMutations, 'applyIncomingGroupEdit' | 'applyIncomingGroupReaction'>,
    Pick<ReceiptApplication, 'markGroupSentRead'>,
    Pick<MessageState, 'beginMergeBatch' | 'endMergeBatch'>,
    Pick<MessageStorage, 'isPersistReady' | 'flushWrites' | 'findStoredRows'>,
    Pick<MessageStorage, 'sendingDevicesOf' | 'wasDeleted'> {
  conversationIdForGroup(groupId: string): string | undefined
  /** The texts that waited for the group's key can go. */
  flushOutboxForGroup(groupId: string): Promise<unknown>
}

export interface MeetingTexts {
  meetingRecordSubtitle(record: MeetingRecord, hostName: string): string
  personDisplayName(did: string): string
  notifyMeetingEnded?(groupId: string, record: MeetingRecord): void
}

/** All that the groups' messages need of the account around them. */
export interface GroupTrafficPorts
  extends GroupEngine,
    Omit<GroupState, 'reconcilePrivacyMembership' | 'onPrivacyGroupJoined' | 'admitMembers'>,
    Pick<
      GroupsStore,
      'getMyGroup' | 'getMyGroupIds' | 'getGroupMembers' | 'getMuteAllUntil' | 'setGroupRecovering'
    >,
    Pick<
      GroupKeyring,
      | 'loadGroupKeyRing'
      | 'heldGroupKeys'
      | 'lentGroupKeys'
      | 'putGroupKeys'
      | 'currentGroupKey'
      | 'getGroupKey'
    >,
    Pick<PrivacyGk, 'getGk' | 'loadGk' | 'getGroupOwnerAnon'>,
    GroupKindPorts,
    Pick<GroupGateway, 'getGroup' | 'getMembership' | 'checkGroupMember'>,
    Pick<
      PrivacyGroupGateway,
      'getPrivacyGroup' | 'checkPrivacyMember' | 'getPrivacyRoster' | 'cachedPrivacyRoster'
    >,
    KeyWork,
    GroupTimeline,
    ServiceWork,
    MeetingTexts,
    Pick<ReturnType<typeof createGroupVisibleFrom>, 'loadGroupVisibleFrom' | 'isBeforeVisibleFrom'>,
    Pick<PrivacyPushBinding, 'devTagFor'>,
    Pick<CallPorts, 'callEventIngress'> {
  subscribeMyGroups(listener: () => void): () => void
  /** Tells of privacy groups that have more or fewer members than before. */
  subscribePrivacyMembers(listener: () => void): () => void
  /** The messages themselves; `transport` is the connection that they go over. */
  readonly wire: GroupTransport
  /** The same that the key ring tells of its epochs. */
  readonly keyTimes: LearntTimes
}
