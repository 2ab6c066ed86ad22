import type { GroupMember, MessageGateway } from '../../../../gateways/index.ts'
import type { Gateways } from '../../../../gateways/testing/gateways.ts'
import { didKey } from '../../../../lib/index.ts'
import type { createDisk } from '../../../../storage/testing/disk.ts'
import { openConversations } from '../../../conversation/testing/conversations.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import { createGroupState, type MessageEngine } from '../../../message/chat/runtime/index.ts'
import type { PublishPort, SendOptions } from '../../../message/chat/send/index.ts'
import { memoryStorage } from '../../../message/chat/session/testing/storage.ts'
import {
  createIncomingMessages,
  createMessageMutations,
  createReceiptApplication,
} from '../../../message/flows/index.ts'
import type { createInstallation } from '../../../message/testing/account.ts'
import { firstReadableEpoch } from '../../key-chain.ts'
import { createGroupKeys, createRecoveryGate } from '../../keys/index.ts'
import {
  createAnnouncedJoinState,
  createGroupKeyring,
  createGroupVisibleFrom,
  createPrivacyGk,
} from '../../records/index.ts'
import { groupsInMemory } from '../../records/testing/groups-in-memory.ts'
import { createGroupSealing } from '../../services/normal/sealing.ts'
import { NO_ANNOUNCEMENTS } from '../../testing/between-devices.ts'
import {
  createGroupRelay,
  createGroupTraffic,
  createGroupTransport,
  createIncomingGroupMessages,
  createKeyTimes,
  createSystemRecords,
  type GroupTrafficPorts,
} from '../index.ts'

const nothing = async () => {}

/** What a device has around the messages of its groups. */
export interface Surroundings {
  readonly self: DeviceSession
  readonly engine: MessageEngine
  /** Clients of the services, or what stands for them. */
  readonly gateways: Gateways & MessageGateway
  readonly files: ReturnType<typeof createDisk>
  readonly installation: ReturnType<typeof createInstallation>
  readonly clock: { readonly now: number }
  readonly transport: PublishPort
  sendPlaintext(to: string, body: Uint8Array, options?: SendOptions): Promise<number>
  isOnline(): boolean
  isFull(): boolean
}

/** The messages and keys of one account's groups, put together as the program does it. */
export async function createGroupDevice(surroundings: Surroundings) {
  const { self, engine, gateways, files, installation, clock, transport } = surroundings
  const { sendPlaintext, isOnline, isFull } = surroundings
  const { kv, secure } = memoryStorage(files)
  const serverTimeNow = () => clock.now
  const run = installation.start(clock)
  const { state, storage, stop } = run
  const { timeline } = await openConversations(run, self.did)
  const writing = { writeMessage: storage.persistMsg, changeStoredRows: storage.changeStoredRows }
  const incoming = createIncomingMessages(state, {
    ...writing,
    chatDiag() {},
    allowsIncoming: () => true,
    ensureConversation: (did, writtenAt) => timeline.addConversation(did, undefined, writtenAt),
    reviveConversation: timeline.reviveConv,
    isForeground: () => true,
    sendReadReceipt() {},
    notifyIncoming() {},
  })
  const rows = createIncomingGroupMessages(state, {
    ...writing,
    ...incoming,
    deleteMessage: storage.persistDelMsg,
    confirmReturned() {},
    addGroupConversation: timeline.addGroupConversation,
    reviveConversation: timeline.reviveConv,
    isForeground: () => true,
    sendReadReceipt() {},
  })

  const groups = groupsInMemory(serverTimeNow)
  const keyTimes = createKeyTimes(engine)
  const keyring = createGroupKeyring(secure, keyTimes.learn)
  const sealing = createGroupSealing({ ...keyring, ...groups, gateway: gateways })

  const keyRecoveryGate = createRecoveryGate({ serverTimeNow })
  const ports = {
    ...engine,
    ...createAnnouncedJoinState(kv),
    ...keyring,
    ...createPrivacyGk(secure, nothing),
    ...createGroupVisibleFrom(kv),
    ...groups,
    ...gateways,
    ...storage,
    flushWrites: async () => !isFull() && storage.flushWrites(),
    ...rows,
    ...createSystemRecords(state, { ...writing, meetingRecordPreview: () => '群会议已结束' }),
    ...createMessageMutations(state, {
      ...storage,
      ...writing,
      accountDid: () => self.did,
      allowsIncoming: () => true,
      editSender: () => null,
      reactionSender: () => null,
      applyReactionLocal: incoming.applyReactionLocal,
      fetchLinkPreview: async () => null,
    }),
    ...createReceiptApplication(state, { ...writing, noteReceiptState() {} }),
    beginMergeBatch: () => state.beginMergeBatch(),
    endMergeBatch: () => state.endMergeBatch(),
    conversationIdForGroup: timeline.conversationIdForGroup,
    addGroupConversation: timeline.addGroupConversation,
    conversationKind: (groupId: string) =>
      state.snapshot().find((chat) => chat.groupId === groupId)?.kind as 'group' | undefined,
    keyRecoveryGate,
    subscribePrivacyMembers: () => () => {},
    keyTimes,
    wire: createGroupTransport(createGroupRelay(sealing), engine),
    callEventIngress: { accept: async () => 'suppressed' },
    session: () => self,
    sameAccount: () => true,
    connected: isOnline,
    deps: () => ({}),
    waitForBlockList: async () => true,
    transport: () => transport,
    sendPlaintext,
    ...NO_ANNOUNCEMENTS,
    confirmInviteApplication: nothing,
    refreshGroupState: nothing,
    flushPrivacyLeaves: nothing,
    flushOutboxForGroup: nothing,
    devTagFor: async () => new Uint8Array(16),
    memberLabel: (did: string) => didKey(did).slice(0, 3),
    personDisplayName: (did: string) => didKey(did).slice(0, 3),
    meetingRecordSubtitle: (_: unknown, host: string) => host,
  }
  const groupState = createGroupState<GroupMember>({
    ...ports,
    firstReadableEpoch,
    refreshGroupSubs: () => traffic.refreshGroupSubs(),
    pullGroup: (groupId) => traffic.pullGroup(groupId),
    broadcastGroupSystem: (...notice) => traffic.broadcastGroupSystem(...notice),
    checkPrivacyMembership: (session) => keys.checkPrivacyMembership(session),
    sendPrivacyKeyReq: (groupId) => keys.sendPrivacyKeyReq(groupId),
    serveGroupKey: (...admission) => keys.serveGroupKey(...admission),
  })
  const all = { ...ports, ...groupState }
  const keys = createGroupKeys({
    ...all,
    refreshGroupSubs: () => traffic.refreshGroupSubs(),
    pullGroup: (groupId: string) => traffic.pullGroup(groupId),
    broadcastGroupSystem: (groupId: string, text: string) =>
      traffic.broadcastGroupSystem(groupId, text),
    privacyIdentityMatches: (...identity: Parameters<typeof traffic.privacyIdentityMatches>) =>
      traffic.privacyIdentityMatches(...identity),
  } as never)
  const traffic = createGroupTraffic({ ...all, ...keys } as unknown as GroupTrafficPorts)
  traffic.watchGroups()
  groups.subscribeMyGroups(traffic.refreshGroupSubs)
  return { all, keys, traffic, state, stop, storage }
}
