import { newGroupKey } from '../../../../crypto/index.ts'
import { AppCoreError, normalizeDid } from '../../../../lib/index.ts'
import { isOfEarlierStay } from '../../key-chain.ts'
import { holdAccount } from '../account.ts'
import { checkInviteKind } from '../invites/invite-kind.ts'
import { MEMBER_CAP, newGroupId } from '../new-group-id.ts'
import { createGroupAdmission } from './admission.ts'
import { createGroupExits } from './exits.ts'
import { createInviteVersions } from './invites.ts'
import { createMemberCommands } from './members.ts'
import type { NormalGroupPorts } from './ports.ts'
import { createGroupRefresh } from './refresh.ts'
import { createGroupSealing } from './sealing.ts'

export interface NewNormalGroup {
  readonly ownerDid: string
  readonly name: string
  readonly memberDids: readonly string[]
  readonly avatarRef?: string
  readonly groupId?: string
}

/** What of a group's record is to change. An empty text takes the thing away. */
export interface GroupMetaPatch {
  readonly name?: string
  readonly avatarRef?: string
  readonly confirmJoin?: boolean
  readonly announcementEnc?: string
  /** At most this one, which the store refuses where somebody else has written since it was read. */
  readonly metaVersion?: number
}

const FIRST_EPOCH = 0

export type NormalGroupService = ReturnType<typeof createNormalGroupService>

/** What an account does in its normal groups, where everybody knows who the others are. */
export function createNormalGroupService(ports: NormalGroupPorts) {
  const { gateway } = ports
  const exits = createGroupExits(ports)
  const admission = createGroupAdmission(ports)

  return {
    ...createGroupSealing(ports),
    ...createMemberCommands(ports),
    ...createInviteVersions(ports),
    ...createGroupRefresh(ports, exits, admission),
    ...admission,
    leaveGroup: exits.leaveGroup,
    dissolveGroup: exits.dissolveGroup,

    /** Where it fails halfway, what was done stays: the group may be at the store already. */
    async createGroup(group: NewNormalGroup): Promise<{ groupId: string; keyEpoch: number }> {
      const { name, avatarRef, groupId = newGroupId() } = group
      const ownerDid = normalizeDid(group.ownerDid)
      const memberDids = [...new Set([ownerDid, ...group.memberDids.map(normalizeDid)])]
      const joinedAt = ports.serverTimeNow()
      await gateway.createGroup({
        groupId,
        ownerDid,
        name,
        memberCap: MEMBER_CAP,
        avatarUrl: avatarRef,
        initialMemberDids: memberDids,
      })
      await gateway.upsertMyGroupRef({ ownerDid, groupId, role: 'owner', joinedAt })
      await ports.putGroupKey(ownerDid, groupId, FIRST_EPOCH, newGroupKey())
      ports.upsertMyGroup({ groupId, role: 'owner', joinedAt })
      const members = memberDids.map((memberRef) => ({
        groupId,
        memberRef,
        role: memberRef === ownerDid ? ('owner' as const) : ('member' as const),
        joinedEpoch: FIRST_EPOCH,
        status: 'active' as const,
      }))
      ports.setGroupMembers(groupId, members)
      return { groupId, keyEpoch: FIRST_EPOCH }
    },

    /** The caller asks the owner for the keys. */
    async joinGroupByInvite(
      groupId: string,
      ver: number,
    ): Promise<{ convId: string; ownerDid: string }> {
      const { did } = ports.authSnapshot()
      const checkAccount = holdAccount(ports, did)
      await checkInviteKind(ports, did, groupId, 'normal')
      const own = await gateway.joinGroup(groupId, ver)
      const held = await ports.currentGroupKey(did, groupId)
      checkAccount()
      // By this row, the key is known as an old one after a restart too.
      if (held && isOfEarlierStay(held.keyEpoch, did, [own])) {
        ports.upsertGroupMember({ ...own, groupId })
      }
      const group = await gateway.getGroup(groupId)
      checkAccount()
      const joinedAt = ports.serverTimeNow()
      ports.upsertMyGroup({ groupId, role: 'member', joinedAt })
      const convId = ports.addGroupConversation(groupId, group?.name ?? '', 'group', joinedAt)
      ports.appendSystemMessage(convId, '你加入了群聊')
      return { convId, ownerDid: group?.ownerDid ?? '' }
    },

    /** Asks the owner to let the account in. */
    async applyToJoin(groupId: string, ver: number, memo?: string): Promise<void> {
      await checkInviteKind(ports, ports.authSnapshot().did, groupId, 'normal')
      await gateway.submitJoinApplication(groupId, ver, memo)
    },

    /** The store replaces the whole record, so all of it is read first and sent again. */
    async updateGroupMeta(groupId: string, patch: GroupMetaPatch): Promise<void> {
      const group = await gateway.getGroup(groupId)
      if (!group) throw new AppCoreError('ERR_GROUP_NOT_FOUND', 'what it has would be lost')
      await gateway.updateGroup({
        groupId,
        name: patch.name ?? group.name,
        avatarUrl: patch.avatarRef ?? group.avatarRef,
        confirmJoin: patch.confirmJoin ?? group.confirmJoin ?? false,
        announcementEnc: patch.announcementEnc ?? group.announcementEnc,
        descriptionEnc: group.descriptionEnc,
        metaVersion: Math.min(group.metaVersion + 1, patch.metaVersion ?? Number.POSITIVE_INFINITY),
      })
      if (patch.name && patch.name !== group.name) {
        ports.broadcastGroupSystemMessage(groupId, `群主把群名改为「${patch.name}」`)
      }
    },
  }
}
