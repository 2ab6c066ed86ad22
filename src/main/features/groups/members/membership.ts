import type { MyGroup } from '@quorl/app-core/domains/group'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { MembersAccount, MembersForm } from './ports.ts'

export interface Membership {
  readonly groupId: string
  readonly kind: 'group' | 'privacy'
  readonly joinedAt: MyGroup['joinedAt']
}

/**
 * Gives the account's stay in the conversation's group, and fails where there is none. It binds to the
 * first one: whoever has left and come back needs another form.
 */
export function followMembership(
  { core, data }: Pick<MembersAccount, 'core' | 'data'>,
  { conversationId, assertLive }: MembersForm,
): () => Membership {
  let bound: Membership | undefined

  return () => {
    assertLive()
    const { groupId, kind } = core.messages.getConversation(conversationId) ?? {}
    if (!groupId || (kind !== 'group' && kind !== 'privacy')) {
      throw new DesktopSessionError('ERR_GROUP_NOT_FOUND')
    }
    const { groups, info } = data.groups.services
    if (!groups.isMyGroupsReady()) throw new DesktopSessionError('ERR_BUSY')
    const record = groups.getMyGroup(groupId)
    if (!record || groups.isGroupDissolved(groupId) || info.hasExited(record)) {
      throw new DesktopSessionError('ERR_NOT_MEMBER')
    }
    const { joinedAt } = record
    bound ??= { groupId, kind, joinedAt }
    if (bound.groupId !== groupId || bound.kind !== kind || bound.joinedAt !== joinedAt) {
      throw new DesktopSessionError('ERR_STALE_SESSION')
    }
    return bound
  }
}
