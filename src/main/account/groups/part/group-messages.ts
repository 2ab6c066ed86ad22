/*
 * Wires together what an account's groups need for messages: stored rows, system records, group
 * state, keys and traffic. Keys and traffic share one engine, one group state and one `timeline`,
 * and through that timeline incoming messages, edits and reactions reach the rows and the text
 * messages. State, keys and traffic depend on one another in a circle. It is broken by building
 * them in that order and giving the earlier ones functions that look up the later ones only when
 * called.
 */
import { messageStateOf } from '@quorl/app-core/api'
import { createGroupEngine, firstReadableEpoch } from '@quorl/app-core/domains/group'
import {
  createGroupKeys,
  createRecoveryGate,
  type GroupKeyPorts,
} from '@quorl/app-core/domains/group/keys'
import {
  createGroupTraffic,
  createIncomingGroupMessages,
  createSystemRecords,
  type GroupTimeline,
} from '@quorl/app-core/domains/group/traffic'
import { type CallPorts, createGroupState } from '@quorl/app-core/domains/message/chat/runtime'
import type { GroupMember } from '@quorl/app-core/gateways'
import { joined } from '@quorl/app-core/lib'
import type { AccountContacts } from '../../contacts/index.ts'
import type { PartPorts } from '../../pipeline/index.ts'
import type { DesktopGroupRuntime } from '../group-runtime.ts'
import type { DesktopGroupServices, GroupSurroundings } from '../group-services.ts'
import { deferred } from './deferred.ts'

export interface GroupMessagesPorts extends PartPorts {
  readonly surroundings: GroupSurroundings
  readonly group: DesktopGroupServices
  readonly facts: Pick<
    DesktopGroupRuntime,
    'getMyGroupIds' | 'refreshGroupState' | 'subscribeMyGroups'
  >
  readonly calls: Pick<CallPorts, 'callEventIngress'>
  readonly people: Pick<AccountContacts['contacts'], 'getContact'>
  /** A group's owner has told its members what was changed. */
  onNotice(groupId: string): void
}

/** What the account's groups say and hear, and the keys that this takes. */
export function createGroupMessages(ports: GroupMessagesPorts) {
  const { core, data, services, texts, surroundings, group, facts, people } = ports
  const { serverTimeNow, messages: storage } = data
  const state = messageStateOf(core)
  const writing = { writeMessage: storage.persistMsg }
  const rows = createIncomingGroupMessages(state, {
    ...writing,
    deleteMessage: storage.persistDelMsg,
    ...deferred(texts, 'traceCommit', 'applyReactionIn', 'addGroupConversation', 'confirmReturned'),
    // `texts` is a function, asked anew in each operation instead of being read once here. What it
    // answers therefore need not exist yet while the groups are put together.
    reviveConversation: (convId) => texts().reviveConv(convId),
    isForeground: () => core.appState() === 'active',
    sendReadReceipt: (conversation) => texts().fireReadReceipt(conversation),
  })
  const records = createSystemRecords(state, {
    ...writing,
    meetingRecordPreview: () => '群会议已结束',
  })
  // One gate serves both the group state and the keys. With a gate for each, neither would see the
  // recoveries that the other has noted.
  const keyRecoveryGate = createRecoveryGate({ serverTimeNow })

  const engine = createGroupEngine(services.engine, ports.runtime)
  const { gateway, privacyGateway, gk, announcements, wire } = group
  // `traffic` and `keys` are constants declared further down, so reading them here directly would
  // throw. `deferred` reads them at the call, which means that none of these operations may run
  // before both constants have their values.
  const groupState = createGroupState<GroupMember>({
    ...joined(
      engine,
      gateway,
      group.groups,
      announcements,
      deferred(() => traffic, 'refreshGroupSubs', 'pullGroup', 'broadcastGroupSystem'),
      deferred(() => keys, 'sendPrivacyKeyReq', 'serveGroupKey', 'checkPrivacyMembership'),
    ),
    keyRecoveryGate,
    firstReadableEpoch,
  })
  const timeline: GroupTimeline & GroupKeyPorts['timeline'] = {
    ...deferred(texts, 'applyIncomingGroupEdit', 'applyIncomingGroupReaction', 'markGroupSentRead'),
    addGroupConversation: surroundings.addGroupConversation,
    conversationIdForGroup: surroundings.conversationIdForGroup,
    conversationKind: surroundings.conversationKind,
    // The row is appended before the notice goes out, so whoever reacts to `onNotice` comes after
    // the append call. Messages without `system` give no notice.
    appendIncomingGroupMessage(...[groupId, message, ...rest]) {
      rows.appendIncomingGroupMessage(groupId, message, ...rest)
      if (message.system) ports.onNotice(groupId)
    },
    confirmSeenMessages: rows.confirmSeenMessages,
    appendLocalGroupSystemMessage: records.appendLocalGroupSystemMessage,
    isPersistReady: storage.isPersistReady,
    flushWrites: storage.flushWrites,
    findStoredRows: storage.findStoredRows,
    sendingDevicesOf: storage.sendingDevicesOf,
    wasDeleted: storage.wasDeleted,
    beginMergeBatch: () => state.beginMergeBatch(),
    endMergeBatch: () => state.endMergeBatch(),
    flushOutboxForGroup: (groupId) => texts().outbox.flushForGroup(groupId),
  }
  // Keys and traffic must get the same instances: a key that one of them puts into the keyring, or
  // a row that it adds to the timeline, has to be there for the other.
  const shared = {
    engine,
    gateway,
    privacyGateway,
    keyring: group.keys,
    gk,
    groupState,
    timeline,
    wire,
  } satisfies Partial<GroupKeyPorts>

  const keys = createGroupKeys({
    ...shared,
    groups: group.groups,
    announcedJoins: group.announcedJoins,
    announcements,
    people: surroundings,
    services: group.normal,
    keyRecoveryGate,
    // Still a function, because `traffic` is created after the keys. The other direction needs
    // none: `keys` is complete when it is handed to the traffic below.
    traffic: () => traffic,
  })
  // The two operations from `facts` stand after the spread and so replace any of the same name in
  // `group.groups`. Turning the order round would bring the store's own back.
  const traffic = createGroupTraffic({
    ...shared,
    groups: {
      ...group.groups,
      getMyGroupIds: facts.getMyGroupIds,
      subscribeMyGroups: facts.subscribeMyGroups,
    },
    keys,
    keyTimes: group.keyTimes,
    visible: group.visible,
    push: group.push,
    services: {
      refreshGroupState: facts.refreshGroupState,
      flushPrivacyLeaves: group.privacy.flushPrivacyLeaves,
      subscribePrivacyMembers: group.roster.subscribe,
    },
    meetings: {
      // With the host Ann and 3 participants this gives "Ann 发起 · 3 人参与".
      meetingRecordSubtitle: ({ participants }, hostName) =>
        `${hostName} 发起 · ${participants} 人参与`,
      // `||` and not `??`, so that an empty nickname also falls back to the did.
      personDisplayName: (did) => people.getContact(did)?.nickname || did,
    },
    callEventIngress: ports.calls.callEventIngress,
  })

  return { ...records, keys, traffic, groupState }
}
