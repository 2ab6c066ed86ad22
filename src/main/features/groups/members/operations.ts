import type { GroupMembersOperation } from '../../../../bridge/groups/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { MemberRow } from './members-data.ts'
import type { MembersFlow } from './members-form.ts'

/** Somebody whom the owner can mute or remove, by the page's key. */
export function requireMember({ data, members }: MembersFlow, key: string): MemberRow {
  const did = members.idOf(key)
  const row = did && data.read().rows.find((each) => each.key === did)
  if (!row) throw new DesktopSessionError('ERR_ARGUMENT')
  if (row.self || row.role !== 'member') throw new DesktopSessionError('ERR_INVALID_STATE')
  return row
}

/**
 * Tells the page by the request id what becomes of a write. The command itself was accepted, however
 * that ends. `failed` may say more about a failure.
 */
export async function trackWrite(
  flow: MembersFlow,
  requestId: string,
  write: () => Promise<unknown>,
  failed: () => { readonly addedContactIds?: readonly string[] } = () => ({}),
): Promise<void> {
  const tell = (operation: GroupMembersOperation) =>
    flow.change({ operations: { ...flow.view().operations, [requestId]: operation } })

  tell({ status: 'pending' })
  try {
    await write()
    if (flow.isClosed()) return
    flow.checkAccess()
    flow.update()
    tell({ status: 'succeeded' })
  } catch (error) {
    const code = flow.writeFailed(error)
    flow.update()
    tell({ status: 'failed', error: { code }, ...failed() })
  }
}
