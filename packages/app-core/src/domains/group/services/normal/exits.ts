import { canonicalDid, normalizeDid } from '../../../../lib/index.ts'
import { holdAccount } from '../account.ts'
import { inBackground } from '../background.ts'
import { removeGroupConversation } from '../conversations.ts'
import { confirmGroupExit } from '../group-exit.ts'
import type { NormalGroupPorts } from './ports.ts'

export type GroupExits = ReturnType<typeof createGroupExits>

/** How the account leaves its normal groups. */
export function createGroupExits(ports: NormalGroupPorts) {
  const { gateway } = ports

  /** The group goes from this device with all that was said in it. */
  function cleanupLocalGroup(groupId: string, ownDid: string): void {
    removeGroupConversation(ports, groupId) // first, because `whenWritten` tells of the membership
    ports.removeMyGroup(groupId)
    for (const clear of [ports.clearGroupKeyRing, ports.clearAnnouncement, ports.clearGroupNote]) {
      inBackground('group-exit', () => clear(ownDid, groupId))
    }
  }

  return {
    cleanupLocalGroup,

    async leaveGroup(groupId: string, selfDid: string): Promise<void> {
      const checkAccount = holdAccount(ports, selfDid)
      const did = normalizeDid(selfDid)
      await confirmGroupExit(
        () => gateway.leaveGroup(groupId, did),
        async () => (await gateway.checkGroupMember(groupId, did)).status === 'left',
      )
      checkAccount()
      cleanupLocalGroup(groupId, selfDid)
      await ports.whenWritten()
    },

    async dissolveGroup(groupId: string, selfDid = ports.authSnapshot().did): Promise<void> {
      const checkAccount = holdAccount(ports, selfDid)
      await confirmGroupExit(
        () => gateway.dissolveGroup(groupId),
        async () => {
          const group = await gateway.getGroup(groupId, { foreground: true })
          return Boolean(group?.dissolved && canonicalDid(group.ownerDid) === canonicalDid(selfDid))
        },
      )
      checkAccount()
      cleanupLocalGroup(groupId, selfDid)
      await ports.whenWritten()
    },
  }
}
