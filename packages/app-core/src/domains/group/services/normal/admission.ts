import type { GroupMember } from '../../../../gateways/index.ts'
import { didKey, messageOf } from '../../../../lib/index.ts'
import type { NormalGroupPorts } from './ports.ts'

type Membership = Pick<GroupMember, 'status' | 'source'>

const APPLIED: readonly (string | undefined)[] = ['apply-v2', 'apply']

export type GroupAdmission = ReturnType<typeof createGroupAdmission>

/** What becomes of the user's own applications. */
export const createGroupAdmission = (ports: NormalGroupPorts) => ({
  /**
   * Says in the conversation that the owner has let the account in, once that is so. `known` is its
   * row in a roster that was just read. Never fails.
   */
  async confirmInviteApplication(
    ownDid: string,
    groupId: string,
    groupName: string,
    known?: Membership,
  ): Promise<void> {
    const { gen } = ports.authSnapshot()
    const isCurrent = (): boolean => {
      const now = ports.authSnapshot()
      return now.loggedIn && now.gen === gen && didKey(now.did) === didKey(ownDid)
    }

    function finish(): boolean {
      if (!isCurrent()) return false
      const convId = ports.addGroupConversation(groupId, groupName)
      ports.appendSystemMessage(convId, '你加入了群聊')
      return true
    }

    async function prepare(): Promise<(() => boolean) | undefined> {
      if (!isCurrent()) return
      const membership = known ?? (await ports.gateway.getMembership(groupId, ownDid))
      if (membership?.status !== 'active' || !membership.source) return
      // Somebody else has added the account, which is told in its own way.
      if (!APPLIED.includes(membership.source)) return isCurrent
      if (known && !(await ports.currentGroupKey(ownDid, groupId))) return
      return finish
    }

    if (!isCurrent()) return
    try {
      await ports.settlePendingInviteApplication(ownDid, groupId, prepare)
    } catch (error) {
      console.warn('[group-join] pending admission:', messageOf(error))
    }
  },
})
