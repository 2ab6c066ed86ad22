/*
 * Maps a group's kind, the account's role and the join approval setting to the state of each panel
 * entry: available, hidden or deferred to a batch. `showIf` turns a condition into a state, so a
 * failed condition yields hidden even for a deferred entry.
 */
import type { GroupEntries, GroupEntry, GroupRole } from '../../../../bridge/groups/index.ts'

const AVAILABLE: GroupEntry = { state: 'available' }
const HIDDEN: GroupEntry = { state: 'hidden' }
const MANAGEMENT: GroupEntry = { state: 'deferred', batch: 'C-06' }
const SEARCH: GroupEntry = { state: 'deferred', batch: 'C-07' }

const showIf = (isShown: boolean, entry: GroupEntry = AVAILABLE): GroupEntry =>
  isShown ? entry : HIDDEN

/** What the account finds in a group's panel. Who has left can still read there. */
export function groupInfoEntries(
  kind: 'group' | 'privacy',
  role: GroupRole,
  confirmJoin: boolean,
): GroupEntries {
  const isNormal = kind === 'group'
  const isOwner = role === 'owner'
  const isInside = role !== 'former-member'
  // A member of a normal group gets `members` and `invite` available and `leave` deferred, while a
  // member of a privacy group is shown neither `members` nor `invite`.
  return {
    edit: showIf(isOwner),
    members: showIf(isNormal && isInside),
    addMembers: showIf(isNormal && isOwner),
    invite: showIf(isOwner || (isNormal && isInside)),
    joinRequests: showIf(isNormal && isOwner && confirmJoin, MANAGEMENT),
    moderation: showIf(isNormal && isOwner, MANAGEMENT),
    announcement: AVAILABLE,
    description: AVAILABLE,
    media: AVAILABLE,
    leave: showIf(role === 'member', MANAGEMENT),
    dissolve: showIf(isOwner, MANAGEMENT),
    search: showIf(isInside, SEARCH),
    call: HIDDEN,
  }
}
