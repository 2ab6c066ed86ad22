import { messageStateOf } from '@quorl/app-core/api'
import { createGroupEngine, firstReadableEpoch } from '@quorl/app-core/domains/group'
import { createGroupKeys, createRecoveryGate } from '@quorl/app-core/domains/group/keys'
import {
  createGroupTraffic,
  createIncomingGroupMessages,
  createSystemRecords,
  type GroupTrafficPorts,
} from '@quorl/app-core/domains/group/traffic'
import { type CallPorts, createGroupState } from '@quorl/app-core/domains/message/chat/runtime'
import type { GroupMember } from '@quorl/app-core/gateways'
import { joined, without } from '@quorl/app-core/lib'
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
    reviveConversation: (convId) => texts().reviveConv(convId),
    isForeground: () => core.appState() === 'active',
    sendReadReceipt: (conversation) => texts().fireReadReceipt(conversation),
  })
  const records = createSystemRecords(state, {
    ...writing,
    meetingRecordPreview: () => '群会议已结束',
  })
  const keyRecoveryGate = createRecoveryGate({ serverTimeNow })

  const shared = {
    ...joined(
      createGroupEngine(services.engine, ports.runtime),
      without(surroundings, 'appendSystemMessage'),
      without(group.relayPorts, 'getMyGroupIds', 'subscribeMyGroups'),
      without(rows, 'appendIncomingGroupMessage'),
      records,
      deferred(texts, 'applyIncomingGroupEdit', 'applyIncomingGroupReaction', 'markGroupSentRead'),
    ),
    getMyGroupIds: facts.getMyGroupIds,
    subscribeMyGroups: facts.subscribeMyGroups,
    refreshGroupState: facts.refreshGroupState,
    subscribePrivacyMembers: group.roster.subscribe,
    appendIncomingGroupMessage(...[groupId, message, ...rest]) {
      rows.appendIncomingGroupMessage(groupId, message, ...rest)
      if (message.system) ports.onNotice(groupId)
    },
    isPersistReady: storage.isPersistReady,
    flushWrites: storage.flushWrites,
    findStoredRows: storage.findStoredRows,
    sendingDevicesOf: storage.sendingDevicesOf,
    wasDeleted: storage.wasDeleted,
    beginMergeBatch: () => state.beginMergeBatch(),
    endMergeBatch: () => state.endMergeBatch(),
    flushOutboxForGroup: (groupId: string) => texts().outbox.flushForGroup(groupId),
    keyRecoveryGate,

    meetingRecordSubtitle: ({ participants }, hostName) =>
      `${hostName} 发起 · ${participants} 人参与`,
    personDisplayName: (did) => people.getContact(did)?.nickname || did,
    callEventIngress: ports.calls.callEventIngress,
  } satisfies Partial<GroupTrafficPorts> & Record<string, unknown>

  const groupState = createGroupState<GroupMember>({
    ...joined(
      shared,
      deferred(() => traffic, 'refreshGroupSubs', 'pullGroup', 'broadcastGroupSystem'),
      deferred(() => keys, 'sendPrivacyKeyReq', 'serveGroupKey', 'checkPrivacyMembership'),
    ),
    firstReadableEpoch,
  })
  const keys = createGroupKeys(
    joined(
      shared,
      groupState,
      deferred(
        () => traffic,
        'refreshGroupSubs',
        'pullGroup',
        'broadcastGroupSystem',
        'privacyIdentityMatches',
      ),
    ),
  )
  const traffic = createGroupTraffic({
    ...joined(shared, groupState, keys),
    flushPrivacyLeaves: group.privacy.flushPrivacyLeaves,
  })

  return { ...records, keys, traffic, groupState }
}
