import type { ChatScope } from '../../../bridge/chat/index.ts'
import type { GroupManagementClient } from '../../../bridge/groups/index.ts'
import type { ErrorCode } from '../../../bridge/index.ts'

export interface MembersPorts {
  readonly open: GroupManagementClient['members']
  readonly scope: ChatScope
  /** Tells the user that something has failed. */
  onError(code: ErrorCode): void
}

/** What `openFlow` needs for a group's members, or for those who want to join. */
export const membersFlow = ({ open, scope }: MembersPorts, view?: 'requests') => ({
  open: () => open({ ...scope, view }),
  session: scope.session,
})
