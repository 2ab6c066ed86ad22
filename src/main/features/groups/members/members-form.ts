import type { GroupMembersSnapshot } from '../../../../bridge/groups/index.ts'
import type { createTokens, createTokenTable } from '../../../ipc/index.ts'
import type { GroupMembersData } from './members-data.ts'

/** What the parts of the flow share. */
export interface MembersFlow {
  readonly data: GroupMembersData
  /** Names to the page what it must not know. */
  readonly tokens: ReturnType<typeof createTokens>
  /** Of those in the roster. */
  readonly members: ReturnType<typeof createTokenTable>
  view(): GroupMembersSnapshot
  isClosed(): boolean
  change(part: Partial<GroupMembersSnapshot>): void
  /** Fails once the account, its role or the group's kind is another. */
  checkAccess(): void
  checkOwner(kind?: 'normal' | 'any'): void
  /** Shows what is in the group now. Never fails. */
  update(): void
  readFailed(stage: 'roster' | 'requests', error: unknown): void
  /** Ends the flow if the account has no more business there. Gives the code for the page. */
  writeFailed(error: unknown): `ERR_${string}`
}
