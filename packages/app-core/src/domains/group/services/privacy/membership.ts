import { AppCoreError, bytesToHex, hexToBytes, messageOf } from '../../../../lib/index.ts'
import type { PrivacyGroupIdentity } from '../../membership.ts'
import type { PrivacyGroupPorts } from './ports.ts'

export interface PrivacyVerdict {
  readonly verdict: 'member' | 'gone' | 'unknown'
}

export type PrivacyMembershipReads = ReturnType<typeof createPrivacyMembershipReads>

/**
 * Whether a key is that of a member. Nothing but a clear answer of the store counts as a no: an
 * identity that is dropped cannot be had back.
 */
export const createPrivacyMembershipReads = ({ gateway }: Pick<PrivacyGroupPorts, 'gateway'>) => ({
  /** Fails where the store cannot tell. */
  async amIStillMember(groupId: string, { sign }: PrivacyGroupIdentity): Promise<boolean> {
    const { exists, status } = await gateway.checkPrivacyMember(groupId, sign.publicKey)
    if (exists || status !== 'active') return exists && status === 'active'
    // It has no row for the owner, whom it knows by the group's record.
    const group = await gateway.getPrivacyGroup(groupId)
    if (!group) throw new AppCoreError('ERR_GROUP_NOT_FOUND', 'nobody knows its members')
    return !group.dissolved && group.ownerAnon === bytesToHex(sign.publicKey)
  },

  /** Never fails. */
  async verifyPrivacyMembership(groupId: string, signPubHex: string): Promise<PrivacyVerdict> {
    if (!signPubHex) return { verdict: 'unknown' }
    try {
      const [{ exists, status }, group] = await Promise.all([
        gateway.checkPrivacyMember(groupId, hexToBytes(signPubHex)),
        gateway.getPrivacyGroup(groupId),
      ])
      if (group?.dissolved || status !== 'active') return { verdict: 'gone' }
      if (exists || group?.ownerAnon === signPubHex.toLowerCase()) return { verdict: 'member' }
      return { verdict: group ? 'gone' : 'unknown' }
    } catch (error) {
      const name = groupId.slice(0, 8)
      console.warn('[privacyGroup] 核实隐私群成员失败 group=', name, messageOf(error))
      return { verdict: 'unknown' }
    }
  },
})
