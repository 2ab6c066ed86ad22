import type { GroupKind } from '../membership.ts'
import type { PrivacyGk } from './privacy-gk.ts'

export interface ConversationKinds {
  /** Of the group's conversation, if it has one. */
  conversationKind(groupId: string): 'group' | 'privacy' | undefined
}

export interface GroupKindPorts {
  readonly gk: Pick<PrivacyGk, 'readGkState'>
  readonly timeline: ConversationKinds
}

/**
 * Of which kind a group of the account is. Both kinds share their ids and their rings, so whatever
 * comes for a group as the other kind is refused. Undefined while nobody can tell.
 */
export async function groupKindOf(
  { gk, timeline }: GroupKindPorts,
  did: string,
  groupId: string,
): Promise<GroupKind | undefined> {
  const state = await gk.readGkState(did, groupId)
  if (state === 'error') return
  return state === 'present' || timeline.conversationKind(groupId) === 'privacy'
    ? 'privacy'
    : 'normal'
}
