import type { MEMBER_CAP } from '@quorl/app-core/domains/group/services'
import { canonicalDid } from '@quorl/app-core/lib'
import { GROUP_MEMBER_CAP } from '../../../../bridge/groups/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { MembersFlow } from './members-form.ts'
import { requireModeration } from './moderation.ts'
import { trackWrite } from './operations.ts'

/** The page's limit has to be the core's, or this does not compile. */
const CAP: typeof MEMBER_CAP = GROUP_MEMBER_CAP

/** Contacts come into the group, all that the page names or those before one that fails. */
export function createAdditions(flow: MembersFlow) {
  const { data, tokens, checkOwner } = flow
  const memberDids = () => new Set(data.read().rows.map(({ key }) => key))

  /** Without those who have come in meanwhile: by an invite, or with an earlier try that failed. */
  async function targetsOf(contactIds: readonly string[]) {
    const contacts = await data.contacts()
    checkOwner()
    const members = memberDids()
    const selected = new Set(contactIds)
    const picked = contacts
      .map(({ id, did, selectable }) => ({
        id,
        token: tokens('contact', id),
        did: canonicalDid(did),
        selectable,
      }))
      .filter(({ token }) => selected.has(token))
    if (picked.length === 0 || picked.length !== contactIds.length) {
      throw new DesktopSessionError('ERR_ARGUMENT')
    }
    const targets = picked.filter(({ did }) => !members.has(did))
    if (targets.some(({ selectable }) => !selectable)) throw new DesktopSessionError('ERR_ARGUMENT')
    if (members.size + targets.length > CAP) {
      throw new DesktopSessionError('ERR_GROUP_MEMBER_LIMIT')
    }
    return targets
  }

  return async (requestId: string, contactIds: readonly string[]): Promise<void> => {
    requireModeration(flow)
    const targets = await targetsOf(contactIds)
    let addedContactIds: readonly string[] = []

    async function add(): Promise<void> {
      if (targets.length === 0) return
      try {
        await data.add(targets.map(({ id }) => id))
      } catch (error) {
        checkOwner()
        const members = memberDids()
        addedContactIds = targets.flatMap(({ did, token }) => (members.has(did) ? [token] : []))
        throw error
      }
    }
    await trackWrite(flow, requestId, add, () =>
      addedContactIds.length > 0 ? { addedContactIds } : {},
    )
  }
}
