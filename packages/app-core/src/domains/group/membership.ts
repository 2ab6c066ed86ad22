import type { GroupIdentity } from '../../crypto/index.ts'
import type { GroupRole, GroupType, MemberStatus } from '../../gateways/index.ts'

/** Group ids are 32 lowercase hex digits, epochs whole numbers from 0 on, times milliseconds. */

/** A normal group knows its members by their accounts, a privacy group by keys of their own. */
export type GroupKind = GroupType

/**
 * A group that the account belongs to, of either kind. As long as nothing about it has changed it is
 * the same object: whoever waits for something compares it afterwards.
 */
export interface MyGroup {
  readonly groupId: string
  readonly role: GroupRole
  /** When the account joined, as far as this device knows; 0 where it does not. */
  readonly joinedAt: number
  /** Whether its messages are announced to the user; absent means that they are. */
  readonly muted?: boolean
}

/**
 * The end of a mute that has none. Older programs give it to each of these mutes, so their members
 * cannot tell one from the next.
 */
export const PERMANENT_UNTIL = Date.UTC(9999, 11, 31)

/** A row in the roster of a normal group. */
export interface GroupMember {
  readonly groupId: string
  /** The member's DID, compared as it is written. */
  readonly memberRef: string
  readonly role: GroupRole
  /** The first epoch whose key the member may have, once the roster was read since they joined. */
  readonly joinedEpoch: number
  readonly status: MemberStatus
  /** Until when the member may not write; absent or 0 for no mute. */
  readonly muteUntil?: number
}

/** Who the account is in one privacy group. Nobody there learns more than its public keys. */
export type PrivacyGroupIdentity = GroupIdentity

/** What seals a group's messages from one change of its members to the next. */
export interface GroupKey {
  readonly epoch: number
  /** 32 bytes. */
  readonly key: Uint8Array
}

export interface GroupReading {
  /**
   * Whether all is here that the group's store had for this device when it connected; with
   * `isToTheLast`, all that it has now. Until then, what opens it must stay. The last `lookAgain` is
   * called once it is here, however often that takes: much may have changed meanwhile. The account
   * cannot write there unless the store takes it for a member again.
   */
  isRead(groupId: string, lookAgain: () => void, isToTheLast?: boolean): boolean
}
