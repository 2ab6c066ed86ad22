import type { GroupInviteBody } from '../../../bridge/chat/index.ts'

export interface InviteCardFacts {
  /** Whether the account has sent it. */
  readonly mine: boolean
  readonly iJoined: boolean
  readonly peerJoined: boolean
  /** Whether the account has applied, and waits. */
  readonly pending: boolean
  readonly expired: boolean
}

/** How an invitation stands: for its sender that hangs on the other, else on the account itself. */
export function inviteCardState(facts: InviteCardFacts): GroupInviteBody['state'] {
  const { mine, iJoined, peerJoined, pending, expired } = facts
  if (mine ? peerJoined : iJoined) return 'joined'
  if (!mine && pending) return 'pending'
  return expired ? 'expired' : 'open'
}
