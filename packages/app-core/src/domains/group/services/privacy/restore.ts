import { openMyGk } from '../../../../crypto/index.ts'
import type { MyPrivacyGroupRef } from '../../../../gateways/index.ts'
import { bytesToHex, hexToBytes, mapConcurrent, messageOf } from '../../../../lib/index.ts'
import type { PrivacyGroupIdentity } from '../../membership.ts'
import { inBackground } from '../background.ts'
import { NAMELESS } from './entry.ts'
import type { PrivacyMembershipReads } from './membership.ts'
import type { PrivacyGroupPorts } from './ports.ts'

const REFRESHED_AT_ONCE = 3

const signPubOf = ({ sign }: PrivacyGroupIdentity): string => bytesToHex(sign.publicKey)

/** How the account's other devices become the same members of its privacy groups. */
export function createPrivacyRestore(
  ports: PrivacyGroupPorts,
  { amIStillMember }: PrivacyMembershipReads,
  refreshPrivacyGroupState: (groupId: string) => Promise<void>,
) {
  /**
   * The index may be older than what is here: an identity that is a member's is not replaced. Answers
   * nothing then.
   */
  async function takeIdentity(
    selfDid: string,
    groupId: string,
    { gk, ownerAnon }: ReturnType<typeof openMyGk>,
    isWanted: () => boolean,
  ): Promise<'known' | 'new' | undefined> {
    const known = await ports.loadGk(selfDid, groupId)
    const isKnown = known !== undefined && signPubOf(known) === signPubOf(gk)
    if (known && !isKnown && (await amIStillMember(groupId, known))) return
    if (!isWanted()) return
    if (!isKnown) {
      // Those of an earlier stay can be read by whoever was removed with this account.
      await ports.clearGroupKeyRing(selfDid, groupId)
      await ports.putGk(selfDid, groupId, gk)
      await ports.loadGk(selfDid, groupId) // for those who cannot wait for it
    }
    const owner = bytesToHex(ownerAnon)
    if ((await ports.getGroupOwnerAnon(selfDid, groupId)) !== owner) {
      await ports.putGroupOwnerAnon(selfDid, groupId, owner)
    }
    if (isWanted()) return isKnown ? 'known' : 'new'
  }

  async function restore(
    selfDid: string,
    pdk: Uint8Array,
    { groupId, joinedAt, myGkEnc }: MyPrivacyGroupRef,
  ): Promise<boolean> {
    if (!myGkEnc) return false
    const { gen } = ports.authSnapshot()
    const row = ports.getMyGroup(groupId)
    const isWanted = () => ports.authSnapshot().gen === gen && ports.getMyGroup(groupId) === row
    try {
      const opened = openMyGk(pdk, hexToBytes(myGkEnc), groupId)
      const identity = await takeIdentity(selfDid, groupId, opened, isWanted)
      if (!identity) return false
      const isOwner = bytesToHex(opened.ownerAnon) === signPubOf(opened.gk)
      const role = isOwner ? 'owner' : 'member'
      // The time tells one stay from the next, so whatever has begun in this one needs it unchanged.
      const since = identity === 'known' && row ? row.joinedAt : joinedAt
      ports.upsertMyGroup({ groupId, role, joinedAt: since, muted: row?.muted })
      // The chat of an earlier stay may still be on its way out.
      const neededAt = row ? undefined : ports.serverTimeNow()
      const convId = ports.addGroupConversation(groupId, NAMELESS, 'privacy', neededAt)
      // Another device was let in again, and this one has only heard of it now.
      if (identity === 'new' && joinedAt > 0) {
        ports.repeatUnheard(convId, signPubOf(opened.gk), joinedAt)
      }
      return true
    } catch (error) {
      const group = `group=${groupId.slice(0, 8)}`
      console.warn(`[privacyGroup] 恢复隐私群失败(跳过)${group}`, messageOf(error))
      return false
    }
  }

  /** Brings names and pictures, for which nobody waits. */
  const refreshLater = (groupIds: readonly string[]): void =>
    inBackground('privacyGroup', () =>
      mapConcurrent(groupIds, REFRESHED_AT_ONCE, (groupId) =>
        refreshPrivacyGroupState(groupId).catch(() => {}),
      ),
    )

  return {
    /**
     * Those of the account's index that this device has already. Gives the whole index, or nothing
     * where it cannot be read.
     */
    async restoreMyPrivacyGroups(
      selfDid: string,
    ): Promise<readonly MyPrivacyGroupRef[] | undefined> {
      const pdk = await ports.loadRemarkPdk(selfDid)
      if (!pdk) return
      let refs: readonly MyPrivacyGroupRef[]
      try {
        refs = await ports.gateway.listMyPrivacyGroups(selfDid)
      } catch (error) {
        console.warn('[privacyGroup] 拉隐私群索引失败(忽略):', messageOf(error))
        return
      }
      const restored: string[] = []
      for (const ref of refs) {
        const { groupId } = ref
        if (ports.getMyGroup(groupId) && (await restore(selfDid, pdk, ref))) restored.push(groupId)
      }
      refreshLater(restored)
      return refs
    },

    async restorePrivacyGroupRef(selfDid: string, ref: MyPrivacyGroupRef): Promise<void> {
      const pdk = await ports.loadRemarkPdk(selfDid)
      if (pdk && (await restore(selfDid, pdk, ref))) refreshLater([ref.groupId])
    },
  }
}
