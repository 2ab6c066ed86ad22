import { AppCoreError } from '../../../../lib/index.ts'
import type { GroupKind } from '../../membership.ts'
import {
  type ConversationKinds,
  type GroupsStore,
  groupKindOf,
  type PrivacyGk,
} from '../../records/index.ts'

export interface InviteKindPorts
  extends ConversationKinds,
    Pick<PrivacyGk, 'readGkState'>,
    Pick<GroupsStore, 'getMyGroup'> {}

/**
 * Anybody can make a group of the other kind under the id of one that the account is in. Fails for
 * an invite into such a group: both would share one ring of keys.
 */
export async function checkInviteKind(
  ports: InviteKindPorts,
  did: string,
  groupId: string,
  kind: GroupKind,
): Promise<void> {
  const known = await groupKindOf({ gk: ports, timeline: ports }, did, groupId)
  if (!known) throw new AppCoreError('ERR_PRIVACY_IDENTITY_UNAVAILABLE', 'it cannot be read')
  const isKnown =
    known === 'privacy' || ports.getMyGroup(groupId) || ports.conversationKind(groupId)
  if (isKnown && known !== kind) {
    throw new AppCoreError('ERR_INVITE_INVALID', 'the account has a group of the other kind')
  }
}
