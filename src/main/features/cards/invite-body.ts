/*
 * Turns an invitation in a message into a card with a state. Stored facts decide first, through
 * `inviteCardState`; only a card that these leave open is checked by the projection, which looks
 * groups up in the background and calls `notify` when it learns more. `isStale` then works the
 * display out anew and compares it with what was built.
 */
import { type CreateMessageBody, excerpt } from '../chat/index.ts'
import { createChatCardProjection, isGroupId } from './chat-card-projection.ts'
import { inviteCardState } from './invite-card-state.ts'

/**
 * Used for a malformed gid or when no facts are found: alone these give `open`, and the projection
 * then expires the malformed one.
 */
const UNKNOWN = { iJoined: false, pending: false, revoked: false, peerJoined: false }

/** An invitation into a group, and what became of it. */
export const inviteBody: CreateMessageBody = ({ data, readConversation, notify }) => {
  // Called inside the async ports, so a missing directory becomes a rejection that the projection
  // catches.
  const directory = () => {
    if (data.groups) return data.groups
    throw new Error('the account has no groups')
  }
  const cards = createChatCardProjection({
    getGroup: async (groupId) => directory().services.gateway.getGroup(groupId),
    getPrivacyGroup: async (groupId) =>
      directory().services.privacyGateway.getPrivacyGroup(groupId),
    markRevoked: async (messageId) => directory().facts.markInviteRevoked(messageId),
    notify,
  })

  return ({ id, fromMe: mine }, { invite }) => {
    if (!invite) return
    const privacy = invite.link !== undefined
    const groupId = isGroupId(invite.gid) ? invite.gid.toLowerCase() : undefined
    const { did, groupId: isInGroup } = readConversation().conversation
    /** Only of a group whose members have names can one know that the other is in it. */
    const peer = mine && !privacy && !isInGroup ? did : undefined

    const inviteDisplay = () => {
      const facts = groupId && data.groups.facts.inviteFacts(groupId, id, peer)
      const { iJoined, pending, revoked, peerJoined } = facts || UNKNOWN
      const known = inviteCardState({ mine, iJoined, peerJoined, pending, expired: revoked })
      const isRevoked = known === 'open' && cards.inviteRevoked(invite)
      const avatarUrl = groupId && data.display.groupAvatarUrl(groupId)
      return { state: isRevoked ? ('expired' as const) : known, isRevoked, avatarUrl }
    }

    const { state, isRevoked, avatarUrl } = inviteDisplay()
    // Only a finding of the projection is written; a revocation that the facts already hold never
    // sets `isRevoked`.
    if (isRevoked) cards.recordRevoked(id)
    return {
      body: {
        kind: 'group-invite',
        name: excerpt(invite.name),
        ...(groupId && { groupId }),
        privacy,
        memberCount: invite.count,
        ...(avatarUrl && { avatarUrl }),
        state,
        expired: state === 'expired',
      },
      isStale() {
        const now = inviteDisplay()
        return now.state !== state || now.avatarUrl !== avatarUrl
      },
    }
  }
}
