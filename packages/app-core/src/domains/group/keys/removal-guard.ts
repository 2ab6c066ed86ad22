import { AppCoreError, hexToBytes, messageOf } from '../../../lib/index.ts'
import type { GroupKind } from '../membership.ts'
import type { KeyDistribution } from './distribution.ts'
import type { KeyDebtBook, NotedMember } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyKeys } from './privacy-keys.ts'
import type { PrivacyMemberships } from './privacy-member.ts'

/** Keeps what an owner writes from those whom they have removed. */
export function createRemovalGuard(
  { engine, gateway, privacyGateway }: GroupKeyPorts,
  debts: KeyDebtBook,
  { replaceKey, settleDebts }: KeyDistribution,
  { memberOf, rekey }: PrivacyMemberships,
  { distributePrivacyGroupKey }: PrivacyKeys,
) {
  const isMember = async (groupId: string, kind: GroupKind, member: string): Promise<boolean> => {
    const { status } =
      kind === 'privacy'
        ? await privacyGateway.checkPrivacyMember(groupId, hexToBytes(member))
        : await gateway.checkGroupMember(groupId, `did:vq:${member}`)
    return status === 'active'
  }

  /** Who is out, and has the newest key. */
  async function findGone(did: string, groupId: string, kind: GroupKind): Promise<NotedMember[]> {
    const gone: NotedMember[] = []
    for (const note of (await debts.read(did, groupId)).removed) {
      if (!(await isMember(groupId, kind, note[0]))) gone.push(note)
    }
    return gone
  }

  async function replacePrivacyKey(groupId: string, gone: readonly NotedMember[]): Promise<void> {
    const member = await memberOf(groupId)
    if (!member || !(await rekey(member, gone))) throw new Error('the key was not replaced')
    // One message for all. Whoever misses it asks for the key.
    await distributePrivacyGroupKey(groupId).catch(() => {})
  }

  return {
    /**
     * To be called before something is sealed for the group: a removal that was cut short is made up
     * for. Fails while that cannot be done.
     */
    async shutOutRemoved(groupId: string, kind: GroupKind): Promise<void> {
      const self = engine.session()
      if (!self) return
      try {
        const gone = await findGone(self.did, groupId, kind)
        if (gone.length === 0) return
        if (kind === 'privacy') return await replacePrivacyKey(groupId, gone)
        await replaceKey(self, groupId, gone)
        // Each member gets it in a message of their own: nobody waits for hundreds.
        void settleDebts(self, groupId)
      } catch (error) {
        const detail = `群钥未就绪(移出成员后待换钥): ${messageOf(error)}`
        throw new AppCoreError('ERR_GROUP_KEY_MISSING', detail)
      }
    },
  }
}
