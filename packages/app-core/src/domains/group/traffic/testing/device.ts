import type { GroupMember, MessageGateway } from '../../../../gateways/index.ts'
import type { Gateways } from '../../../../gateways/testing/gateways.ts'
import { didKey } from '../../../../lib/index.ts'
import type { createDisk } from '../../../../storage/testing/disk.ts'
import { openConversations } from '../../../conversation/testing/conversations.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import { createGroupState, type MessageEngine } from '../../../message/chat/runtime/index.ts'
import type { SendOptions } from '../../../message/chat/send/index.ts'
import { memoryStorage } from '../../../message/chat/session/testing/storage.ts'
import {
  createIncomingMessages,
  createMessageMutations,
  createReceiptApplication,
} from '../../../message/flows/index.ts'
import type { createInstallation } from '../../../message/testing/account.ts'
import type { GroupConnection } from '../../engine.ts'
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
  readonly transport: GroupConnection
  sendPlaintext(to: string, body: Uint8Array, options?: SendOptions): Promise<number>
  isOnline(): boolean
  isFull(): boolean
}

/** The messages and keys of one account's groups, put together as the program does it. */
export async function createGroupDevice(surroundings: Surroundings) {
  const { self, gateways, files, installation, clock, transport } = surroundings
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
  const engine = {
    ...surroundings.engine,
    session: () => self,
    sameAccount: () => true,
    connected: isOnline,
    deps: () => ({}),
    waitForBlockList: async () => true,
    transport: () => transport,
    sendPlaintext,
    sendAccountSyncNotice: nothing,
    pullPeerNow: nothing,
  }
  const keyTimes = createKeyTimes(engine)
  const keyring = createGroupKeyring(secure, keyTimes.learn)
  const gk = createPrivacyGk(secure, nothing)
  const sealing = createGroupSealing({ ...keyring, ...groups, gateway: gateways })
  const ownTimeline = {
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
    isPersistReady: storage.isPersistReady,
    findStoredRows: storage.findStoredRows,
    sendingDevicesOf: storage.sendingDevicesOf,
    wasDeleted: storage.wasDeleted,
    flushWrites: async () => !isFull() && storage.flushWrites(),
    beginMergeBatch: () => state.beginMergeBatch(),
    endMergeBatch: () => state.endMergeBatch(),
    conversationIdForGroup: timeline.conversationIdForGroup,
    addGroupConversation: timeline.addGroupConversation,
    conversationKind: (groupId: string) =>
      state.snapshot().find((chat) => chat.groupId === groupId)?.kind as 'group' | undefined,
    flushOutboxForGroup: nothing,
  }
  const keyRecoveryGate = createRecoveryGate({ serverTimeNow })
  const groupState = createGroupState<GroupMember>({
    ...engine,
    ...gateways,
    ...groups,
    ...NO_ANNOUNCEMENTS,
    keyRecoveryGate,
    firstReadableEpoch,
    refreshGroupSubs: () => traffic.refreshGroupSubs(),
    pullGroup: (groupId) => traffic.pullGroup(groupId),
    broadcastGroupSystem: (...notice) => traffic.broadcastGroupSystem(...notice),
    checkPrivacyMembership: (session) => keys.checkPrivacyMembership(session),
    sendPrivacyKeyReq: (groupId) => keys.sendPrivacyKeyReq(groupId),
    serveGroupKey: (...admission) => keys.serveGroupKey(...admission),
  })
  const shared = {
    engine,
    gateway: gateways,
    privacyGateway: gateways,
    groups,
    keyring,
    gk,
    groupState,
    timeline: ownTimeline,
    wire: createGroupTransport(createGroupRelay(sealing), engine),
  }
  const keys = createGroupKeys({
    ...shared,
    announcedJoins: createAnnouncedJoinState(kv),
    announcements: NO_ANNOUNCEMENTS,
    people: {
      memberLabel: async (did) => didKey(did).slice(0, 3),
      memberNames: async () => [],
    },
    services: { confirmInviteApplication: nothing },
    keyRecoveryGate,
    traffic: () => traffic,
  })
  const ports: GroupTrafficPorts = {
    ...shared,
    keys,
    keyTimes,
    visible: createGroupVisibleFrom(kv),
    services: {
      refreshGroupState: nothing,
      flushPrivacyLeaves: nothing,
      subscribePrivacyMembers: () => () => {},
    },
    meetings: {
      personDisplayName: (did) => didKey(did).slice(0, 3),
      meetingRecordSubtitle: (_, host) => host,
    },
    push: { devTagFor: async () => new Uint8Array(16) },
    callEventIngress: { accept: async () => 'suppressed' },
  }
  const traffic = createGroupTraffic(ports)
  traffic.watchGroups()
  groups.subscribeMyGroups(traffic.refreshGroupSubs)
  const all = {
    ...engine,
    ...gateways,
    ...groups,
    ...keyring,
    ...gk,
    ...storage,
    ...ownTimeline,
    ...groupState,
    wire: shared.wire,
  }
  return { all, ports, keys, traffic, state, stop, storage }
}
