import type { GroupGateway, PrivacyGroupGateway } from '../../../gateways/index.ts'
import type { CallPorts, GroupState } from '../../message/chat/runtime/index.ts'
import type { MessageMutations, ReceiptApplication } from '../../message/flows/index.ts'
import type { MessageState, MessageStorage } from '../../message/timeline/index.ts'
import type { PrivacyPushBinding } from '../../push/index.ts'
import type { GroupEngine } from '../engine.ts'
import type { GroupKeys } from '../keys/index.ts'
import type {
  ConversationKinds,
  createGroupVisibleFrom,
  GroupKeyring,
  GroupsStore,
  PrivacyGk,
} from '../records/index.ts'
import type { PrivacyGroupService } from '../services/index.ts'
import type { LearntTimes } from './learnt-times.ts'
import type { GroupRows, SystemRecords } from './rows.ts'
import type { MeetingRecord } from './text-frames.ts'
import type { GroupTransport } from './transport.ts'

/** What the groups' services do beside a pull, and tell. */
export interface ServiceWork extends Pick<PrivacyGroupService, 'flushPrivacyLeaves'> {
  refreshGroupState(groupId: string, ownDid?: string): Promise<unknown>
  /** Tells of privacy groups that have more or fewer members than before. */
  subscribePrivacyMembers(listener: () => void): () => void
}

/** How the account's conversations take what its groups say. */
export interface GroupTimeline
  extends GroupRows,
    ConversationKinds,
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

interface SubscribedGroups extends Omit<GroupsStore, 'subscribeMyGroups'> {
  subscribeMyGroups(listener: () => void): () => void
}

/** All that the groups' messages need of the account around them. */
export interface GroupTrafficPorts {
  readonly engine: GroupEngine
  readonly gateway: GroupGateway
  readonly privacyGateway: PrivacyGroupGateway
  readonly groups: SubscribedGroups
  readonly keyring: GroupKeyring
  readonly gk: PrivacyGk
  readonly visible: ReturnType<typeof createGroupVisibleFrom>
  readonly groupState: GroupState
  readonly timeline: GroupTimeline
  readonly services: ServiceWork
  readonly meetings: MeetingTexts
  readonly push: Pick<PrivacyPushBinding, 'devTagFor'>
  readonly callEventIngress: Pick<CallPorts['callEventIngress'], 'accept'>
  readonly keys: GroupKeys
  /** The messages themselves; the engine's `transport` is the connection that they go over. */
  readonly wire: GroupTransport
  /** The same that the key ring tells of its epochs. */
  readonly keyTimes: LearntTimes
}
