import type { HlcValue, JsonRecord } from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { DispatcherPorts } from '../receive/index.ts'
import type { LinkPreview } from '../wire/index.ts'
import type { GroupState } from './group-state.ts'
import type { Route } from './route.ts'

type SendReaction = (
  groupId: string,
  targetId: string,
  emoji: string,
  op: 'add' | 'remove',
) => Promise<void>

/** What the engine needs of the groups, which travel over its connection and follow its account. */
export interface AccountGroups
  extends Pick<
      DispatcherPorts,
      | 'ingestGroupKey'
      | 'onGroupKeyReq'
      | 'markGroupSentRead'
      | 'decodePrivacyLeave'
      | 'applyPrivacyLeave'
    >,
    Pick<
      GroupState,
      'reconcilePrivacyMembership' | 'releaseGroupSubscriptions' | 'clearGroupState'
    > {
  getMyGroupIds(): readonly string[]
  subscribeMyGroups(listener: () => void): () => void
  /** Begins to read what the account has of them, and lets the host send to them. */
  activate(session: DeviceSession): void
  refreshGroupSubs(): void
  recoverRestoredGroupKeys(groupIds: readonly string[]): void
  pullGroup(groupId: string): Promise<unknown>
  pullGroups(): Promise<void>
  /** Shows a message of the group's store, like one from a page. False where it must come again. */
  mergeStoredGroupReaction(route: Route, reaction: JsonRecord): Promise<boolean>
  encodePrivacyLeave(groupId: string, admissionId: string): Uint8Array

  sendGroupReactionWire: SendReaction
  sendPrivacyGroupReactionWire: SendReaction
  sendGroupEditWire(
    groupId: string,
    targetId: string,
    newText: string,
    anchorHlc?: HlcValue,
    preview?: LinkPreview,
  ): Promise<void>
  sendPrivacyGroupEditWire(
    groupId: string,
    targetId: string,
    newText: string,
    preview?: LinkPreview,
  ): Promise<void>
}
