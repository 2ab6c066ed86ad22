import type { GroupMetaPatch } from '@quorl/app-core/domains/group/services'
import type { GroupInfoProfile } from '../../../bridge/groups/index.ts'
import type { SaveTurn } from '../owner/index.ts'

/** What of a group's record is to change. */
export interface GroupInfoFields extends Omit<GroupMetaPatch, 'avatarRef' | 'metaVersion'> {
  /** A reference, or an empty text for the group's default. */
  readonly avatar?: string
}

export interface GroupMemberAccess {
  readonly kind: 'group' | 'privacy'
  readonly role: 'owner' | 'member'
  /** Missing until it is verified. */
  readonly confirmJoin?: boolean
}

/**
 * What the account knows of one group, and what it can change there. Nothing else decides which role
 * the account has.
 */
export interface GroupInfoData {
  /** As it is known here, without asking anybody. */
  profile(): GroupInfoProfile
  /** Fails for whoever is no longer a member and, unless `localFirst`, until the role is verified. */
  memberAccess(localFirst: boolean): GroupMemberAccess
  verifyMemberAccess(): Promise<void>
  checkInviteMembership(): Promise<void>
  refresh(): Promise<void>
  /** Done once the group's record is verified to have these fields. */
  save(fields: GroupInfoFields, turn?: SaveTurn): Promise<void>
  setMuted(value: boolean): Promise<void>
  subscribe(listener: () => void): () => void
  /** Leaves out notes, announcements and the group's own refreshes. */
  subscribeInvite(listener: () => void): () => void
}

/** `assertSession` throws once it is over. It is asked at every call, and after whatever waited. */
export type OpenGroupInfo = (conversationId: string, assertSession: () => void) => GroupInfoData
