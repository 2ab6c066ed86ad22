import { normalizeDid } from '../../../../lib/index.ts'
import { inBackground } from '../background.ts'
import type { NormalGroupPorts } from './ports.ts'

export interface AddedMembers {
  /** With the epoch that each of them came in with. */
  readonly added: readonly { readonly did: string; readonly epoch: number }[]
  /** What the group is to be told once they have its keys. */
  readonly announcement: string | null
}

/** What the owner of a normal group does with its members. */
export function createMemberCommands(ports: NormalGroupPorts) {
  const { gateway, memberLabel } = ports

  /** Until the next refresh brings the epoch. */
  const showMember = (groupId: string, memberRef: string): void =>
    ports.upsertGroupMember({
      groupId,
      memberRef,
      role: 'member',
      joinedEpoch: 0,
      status: 'active',
    })

  return {
    listGroupApplications: gateway.listJoinApplications,

    async resolveGroupApplication(
      groupId: string,
      applicantDid: string,
      approve: boolean,
    ): Promise<Pick<AddedMembers, 'announcement'>> {
      const did = normalizeDid(applicantDid)
      const label = approve && memberLabel(did)
      await gateway.resolveJoinApplication(groupId, did, approve)
      if (!label) return { announcement: null }
      showMember(groupId, did)
      return { announcement: `${await label} 加入了群组` }
    },

    /** Those who came before one that fails stay members. */
    async addGroupMembers(groupId: string, memberDids: readonly string[]): Promise<AddedMembers> {
      const added: { did: string; epoch: number }[] = []
      const labels: Promise<string>[] = []
      for (const did of memberDids.map(normalizeDid)) {
        const { updatedEpoch } = await gateway.updateMembership(groupId, did, 'add', 'member')
        showMember(groupId, did)
        added.push({ did, epoch: updatedEpoch })
        labels.push(memberLabel(did))
      }
      const names = (await Promise.all(labels)).join('、')
      return { added, announcement: names ? `群主添加了 ${names}` : null }
    },

    /** Answers the epoch that this began: the present one, for a member who was out already. */
    async removeGroupMember(groupId: string, memberDid: string): Promise<number> {
      const did = normalizeDid(memberDid)
      const label = memberLabel(did)
      const { updatedEpoch } = await gateway.updateMembership(groupId, did, 'remove')
      ports.removeGroupMember(groupId, did)
      inBackground('group', async () =>
        ports.broadcastGroupSystemMessage(groupId, `群主移除了 ${await label}`),
      )
      return updatedEpoch
    },

    async setGroupMuteAll(groupId: string, until: number): Promise<void> {
      await gateway.setGroupMute(groupId, null, until)
      ports.setMuteAllUntil(groupId, until)
    },

    async setGroupMuteMember(groupId: string, memberDid: string, until: number): Promise<void> {
      const did = normalizeDid(memberDid)
      await gateway.setGroupMute(groupId, did, until)
      const member = ports.getGroupMembers(groupId).find(({ memberRef }) => memberRef === did)
      const muteUntil = Math.max(0, Math.trunc(until))
      if (member) ports.upsertGroupMember({ ...member, muteUntil })
    },
  }
}
