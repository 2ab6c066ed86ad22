import type { PrivacyGroupRecord } from '../../../../gateways/index.ts'
import { AppCoreError } from '../../../../lib/index.ts'
import { wasPrivacyMemberAtDissolution } from '../../traffic/index.ts'
import { inBackground } from '../background.ts'
import { renameGroupConversation } from '../conversations.ts'
import { createPrivacyEntry } from './entry.ts'
import { createPrivacyExits } from './exits.ts'
import { createPrivacyMembershipReads } from './membership.ts'
import type { PrivacyGroupPorts } from './ports.ts'
import { createPrivacyRestore } from './restore.ts'

/** What of a group's record is to change. An empty text takes the thing away. */
export interface PrivacyMetaPatch {
  readonly name?: string
  readonly avatarRef?: string
  readonly announcementEnc?: string
  /** At most this one, which the store refuses where somebody else has written since it was read. */
  readonly metaVersion?: number
}

export type PrivacyGroupService = ReturnType<typeof createPrivacyGroupService>

/**
 * What an account does in its privacy groups. There it is nobody but a key that was made for the
 * group: whatever goes to the group's store or its members is signed with that.
 */
export function createPrivacyGroupService(ports: PrivacyGroupPorts) {
  const { gateway, getMyGroup } = ports
  const membership = createPrivacyMembershipReads(ports)
  const exits = createPrivacyExits(ports, membership)

  async function endDissolved(groupId: string, selfDid: string | undefined): Promise<void> {
    const row = getMyGroup(groupId)
    if (!row) return
    const wasMember = await wasPrivacyMemberAtDissolution(
      row.role,
      () => ports.loadGk(selfDid ?? ports.authSnapshot().did, groupId),
      (signPub) => gateway.checkPrivacyMember(groupId, signPub),
    )
    if (wasMember === undefined || getMyGroup(groupId) !== row) return
    if (wasMember) ports.setGroupDissolved(groupId, true)
    const lookAgain = () =>
      inBackground('privacyGroup', () => refreshPrivacyGroupState(groupId, selfDid))
    if (!ports.isRead(groupId, lookAgain, true)) return
    ports.removeMyGroup(groupId)
    if (selfDid) {
      ports.clearMySignPub(selfDid, groupId)
      inBackground('privacyGroup', () => ports.clearGk(selfDid, groupId))
      inBackground('privacyGroup', () => ports.clearGroupKeyRing(selfDid, groupId))
    }
    console.log(`[privacyGroup] 隐私群已解散 group=${groupId.slice(0, 8)}→ 本地退群`)
  }

  /** Fails only where it cannot tell whether the account was a member of a dissolved group. */
  async function refreshPrivacyGroupState(groupId: string, selfDid?: string): Promise<void> {
    const row = getMyGroup(groupId)
    if (!row) return
    const group: PrivacyGroupRecord | null = await gateway
      .getPrivacyGroup(groupId)
      .catch(() => null)
    if (!group || getMyGroup(groupId) !== row) return
    if (group.dissolved) return endDissolved(groupId, selfDid)
    if (selfDid) inBackground('announce', () => ports.applyAnnouncement(selfDid, groupId, group))
    renameGroupConversation(ports, groupId, group.name)
    ports.setGroupAvatarRef(groupId, group.avatarRef)
  }

  return {
    ...membership,
    ...exits,
    ...createPrivacyEntry(ports, membership, exits),
    ...createPrivacyRestore(ports, membership, refreshPrivacyGroupState),
    refreshPrivacyGroupState,

    /** The store replaces the whole record, so all of it is read first and sent again. */
    async updatePrivacyGroupMeta(
      selfDid: string,
      groupId: string,
      patch: PrivacyMetaPatch,
    ): Promise<void> {
      const gk = await ports.loadGk(selfDid, groupId)
      if (!gk) throw new Error('无本群匿名密钥(gk),无法改群元数据')
      const group = await gateway.getPrivacyGroup(groupId)
      if (!group) throw new AppCoreError('ERR_GROUP_NOT_FOUND', 'what it has would be lost')
      const { name = group.name, avatarRef = group.avatarRef } = patch
      const about = {
        groupId,
        name,
        avatarUrl: avatarRef,
        announcementEnc: patch.announcementEnc ?? group.announcementEnc,
        descriptionEnc: group.descriptionEnc,
        metaVersion: Math.min(group.metaVersion + 1, patch.metaVersion ?? Number.POSITIVE_INFINITY),
      }
      await gateway.updatePrivacyGroup(about, gk)
      renameGroupConversation(ports, groupId, patch.name)
      if (patch.avatarRef !== undefined) ports.setGroupAvatarRef(groupId, patch.avatarRef)
    },
  }
}
