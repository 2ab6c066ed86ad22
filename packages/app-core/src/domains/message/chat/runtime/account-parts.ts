import type { DeviceSession } from '../../../identity/device/index.ts'
import type { DispatcherPorts, IngressPorts } from '../receive/index.ts'
import type { PlaintextSenderPorts } from '../send/index.ts'

/** Calls and meetings, as they follow the account. */
export interface AccountCalls
  extends Pick<
      DispatcherPorts,
      | 'handleCall'
      | 'notePushedRefDecoded'
      | 'rememberAuthenticatedMeetingAnswer'
      | 'flushMeetingAnswers'
    >,
    Pick<IngressPorts, 'callRefLinked'>,
    Pick<PlaintextSenderPorts, 'hangupTrace' | 'inviteTrace'> {
  /** Null when nobody is signed in. */
  bind(session: DeviceSession | null): void
  activate(session: DeviceSession): Promise<void>
  deactivate(): void
}

/** Groups, as they follow the account. */
export interface AccountGroups
  extends Pick<
    DispatcherPorts,
    | 'ingestGroupKey'
    | 'onGroupKeyReq'
    | 'markGroupSentRead'
    | 'decodePrivacyLeave'
    | 'applyPrivacyLeave'
    | 'myGroupsSyncHandler'
  > {
  getMyGroupIds(): readonly string[]
  subscribeMyGroups(listener: () => void): () => void
  /** Begins to read what the account has of them. */
  activate(session: DeviceSession): void
  refreshGroupSubs(): void
  recoverRestoredGroupKeys(groupIds: readonly string[]): void
  reconcilePrivacyMembership(): void
  pullGroup(groupId: string): Promise<unknown>
  pullGroups(): Promise<void>
  releaseGroupSubscriptions(): void
  clearGroupState(): void
}

const nothing = () => {}
const done = async () => {}

/** For a host that takes no calls: their signals pass without a trace. */
export const NO_CALLS: AccountCalls = {
  handleCall: done,
  notePushedRefDecoded: nothing,
  rememberAuthenticatedMeetingAnswer: nothing,
  flushMeetingAnswers: done,
  callRefLinked: () => false,
  hangupTrace: () => undefined,
  inviteTrace: () => undefined,
  bind: nothing,
  activate: done,
  deactivate: nothing,
}

/** For a host that has no groups. */
export const NO_GROUPS: AccountGroups = {
  ingestGroupKey: done,
  onGroupKeyReq: done,
  markGroupSentRead: nothing,
  decodePrivacyLeave: () => undefined,
  applyPrivacyLeave: done,
  myGroupsSyncHandler: () => undefined,
  getMyGroupIds: () => [],
  subscribeMyGroups: () => nothing,
  activate: nothing,
  refreshGroupSubs: nothing,
  recoverRestoredGroupKeys: nothing,
  reconcilePrivacyMembership: nothing,
  pullGroup: done,
  pullGroups: done,
  releaseGroupSubscriptions: nothing,
  clearGroupState: nothing,
}
