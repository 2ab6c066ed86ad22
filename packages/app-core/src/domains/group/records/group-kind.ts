import type { GroupKind } from '../membership.ts'
import type { PrivacyGk } from './privacy-gk.ts'

export interface GroupKindPorts extends Pick<PrivacyGk, 'readGkState'> {
  /** Of the group's conversation, if it has one. */
  conversationKind(groupId: string): 'group' | 'privacy' | undefined
}

/**
 * Of which kind a group of the account is. Both kinds share their ids and their rings, so whatever
 * comes for a group as the other kind is refused. Undefined while nobody can tell.
 */
export async function groupKindOf(
  { readGkState, conversationKind }: GroupKindPorts,
  did: string,
  groupId: string,
): Promise<GroupKind | undefined> {
  const state = await readGkState(did, groupId)
  if (state === 'error') return
  return state === 'present' || conversationKind(groupId) === 'privacy' ? 'privacy' : 'normal'
}
