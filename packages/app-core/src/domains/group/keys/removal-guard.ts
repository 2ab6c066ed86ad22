import { AppCoreError, didKey, hexToBytes, messageOf } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { GroupKind } from '../membership.ts'
import type { KeyDistribution } from './distribution.ts'
import type { KeyDebtBook, NotedMember } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyKeys } from './privacy-keys.ts'
import type { PrivacyMemberships } from './privacy-member.ts'

const outKey = ({ did }: DeviceSession, groupId: string): string =>
  `group.ownRemoval.v1.${didKey(did)}.${groupId}`

/** Keeps what an owner writes from those whom they have removed. Whoever is out seals nothing. */
export function createRemovalGuard(
  { engine, gateway, privacyGateway, keyring }: GroupKeyPorts,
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

  const newestEpoch = async ({ did }: DeviceSession, groupId: string): Promise<number> =>
    (await keyring.readGroupKeys(did, groupId)).at(-1)?.epoch ?? 0

  /** Fails where the account was found to be out, unless it has come back since. */
  async function checkOwn(self: DeviceSession, groupId: string, kind: GroupKind): Promise<void> {
    const noted = await engine.chatKv().get(outKey(self, groupId))
    if (typeof noted !== 'number') return
    if ((await newestEpoch(self, groupId)) <= noted) {
      const own = kind === 'privacy' ? (await memberOf(groupId))?.signPub : didKey(self.did)
      if (!own || !(await isMember(groupId, kind, own))) throw new Error('the account is out')
    }
    await engine.chatKv().remove(outKey(self, groupId))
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
     * The group stays here until it is read to its end. After a restart, its store may be silent about
     * the removal.
     */
    async noteOwnRemoval(groupId: string): Promise<void> {
      const self = engine.session()
      if (!self) return
      await engine.chatKv().set(outKey(self, groupId), await newestEpoch(self, groupId))
    },

    /**
     * To be called before something is sealed for the group: a removal that was cut short is made up
     * for. Fails while that cannot be done.
     */
    async shutOutRemoved(groupId: string, kind: GroupKind): Promise<void> {
      const self = engine.session()
      if (!self) return
      try {
        await checkOwn(self, groupId, kind)
        const gone = await findGone(self.did, groupId, kind)
        if (gone.length === 0) return
        // The store's list may still have them when the new key goes out.
        const epoch = (await newestEpoch(self, groupId)) + 1
        for (const [member] of gone) debts.noteGone(groupId, member, epoch)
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
