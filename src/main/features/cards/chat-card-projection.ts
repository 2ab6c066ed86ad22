import { isPublicGroupInviteValid } from '@quorl/app-core/domains/group/services'
import type { InviteCard } from '@quorl/app-core/domains/message'
import { parsePrivacyInvite } from '@quorl/app-core/lib'

type Group = NonNullable<Parameters<typeof isPublicGroupInviteValid>[0]>

export interface ChatCardPorts {
  getGroup(groupId: string): Promise<Group | null>
  getPrivacyGroup(groupId: string): Promise<Group | null>
  /** Stores that the card of that message can no longer be used. */
  markRevoked(messageId: string): Promise<void>
  /** More is known of an invitation than before. */
  notify(): void
}

export const isGroupId = (id: string): boolean => /^[0-9a-f]{32}$/i.test(id)

/** Finds out which invitations of a chat still hold. It asks for each group once. */
export function createChatCardProjection(ports: ChatCardPorts) {
  /** Undefined while nobody knows, which a failed reading leaves so. */
  const groups = new Map<string, Group | null | undefined>()
  const recorded = new Set<string>()

  async function lookUp(key: string, read: () => Promise<Group | null>): Promise<void> {
    groups.set(key, undefined)
    try {
      groups.set(key, await read())
      ports.notify()
    } catch {
      console.warn('[desktop-chat] invite_lookup_failed', { code: 'ERR_GROUP_LOOKUP' })
    }
  }

  async function record(messageId: string): Promise<void> {
    try {
      await ports.markRevoked(messageId)
    } catch {
      console.warn('[desktop-chat] invite_status_write_failed', { code: 'ERR_INVITE_STATUS' })
    }
  }

  return {
    /** As far as that is known by now. */
    inviteRevoked({ gid, ver, link }: InviteCard): boolean {
      const groupId = gid.toLowerCase()
      const privacy = link === undefined ? undefined : parsePrivacyInvite(link)
      if (!isGroupId(gid) || privacy === null || (privacy && privacy.gid !== groupId)) return true
      const key = `${privacy ? 'privacy' : 'group'}:${groupId}`
      if (!groups.has(key)) {
        void lookUp(key, () => ports[privacy ? 'getPrivacyGroup' : 'getGroup'](groupId))
      }
      const group = groups.get(key)
      return group !== undefined && !isPublicGroupInviteValid(group, privacy?.ver ?? ver)
    },

    recordRevoked(messageId: string): void {
      if (recorded.has(messageId)) return
      recorded.add(messageId)
      // The list that asks is still being made.
      setImmediate(() => void record(messageId))
    },
  }
}
