import { openContactRemark } from '../../../crypto/index.ts'
import type { RelationEdge } from '../../../gateways/index.ts'
import { didKey, messageOf } from '../../../lib/index.ts'
import type { RemoteContact } from './contact.ts'
import type { ContactsStore } from './contacts-store.ts'
import type { ContactService } from './service.ts'

export interface ContactsSyncPorts
  extends Pick<
      ContactsStore,
      | 'contactsLoadedFor'
      | 'contactsReady'
      | 'getContact'
      | 'getContactWriteRevision'
      | 'reconcileRemoteSocial'
    >,
    Pick<ContactService, 'pullBlocks' | 'pullContacts'> {
  /** The key that seals remarks, or null where this device has none. */
  loadRemarkPdk(did: string): Promise<Uint8Array | null>
}

type Remark = Pick<RemoteContact, 'remark' | 'remarkAt'>

/** Nothing where the remark cannot be read: the one that is here stays then. */
export function remarkSync(
  pdk: Uint8Array | null,
  { peerDid, remarkEnc, updatedAt }: RelationEdge,
): Remark {
  if (!pdk) return {}
  if (!remarkEnc) return { remarkAt: updatedAt }
  try {
    const remark = openContactRemark(pdk, remarkEnc, peerDid) || undefined
    return { remark, remarkAt: updatedAt }
  } catch (error) {
    const sealed = { peer: peerDid.slice(-8), length: remarkEnc.length }
    console.warn('[restore] 备注解密失败', sealed, messageOf(error))
    return {}
  }
}

export type ContactsSync = ReturnType<typeof createContactsSync>

/** Brings the account's contacts and blocks in line with what its store has of them. */
export function createContactsSync(ports: ContactsSyncPorts) {
  const { contactsReady, contactsLoadedFor, getContactWriteRevision, pullBlocks } = ports
  /** By the account's hex. */
  const running = new Map<string, Promise<void>>()

  async function restore(
    ownerDid: string,
    known: readonly string[] | undefined,
    isStillAccount: () => boolean | Promise<boolean>,
  ): Promise<void> {
    const isCurrent = async () => contactsLoadedFor(ownerDid) && (await isStillAccount())
    for (let blocks = known; ; blocks = undefined) {
      await contactsReady()
      if (!(await isCurrent())) return
      const revision = getContactWriteRevision()
      const [{ edges }, blocked] = await Promise.all([
        ports.pullContacts(ownerDid),
        blocks ?? pullBlocks(),
      ])
      if (!(await isCurrent())) return
      const pdk = await ports.loadRemarkPdk(ownerDid).catch(() => null)
      if (!pdk && edges.some(({ remarkEnc }) => remarkEnc)) {
        console.warn('[restore] 有加密备注但取不到 PDK,本轮跳过备注同步(本地备注不变)')
      }
      const rows = edges.map((edge) => {
        const { peerDid: did, state, updatedAt } = edge
        // Only what is new is opened: that of thousands would hold up the window.
        const isKnown = updatedAt <= (ports.getContact(did)?.remarkAt ?? 0)
        return { did, state, ...(!isKnown && remarkSync(pdk, edge)) }
      })
      if (!(await isCurrent())) return
      // The user has changed a contact since: what was read would undo that.
      if (getContactWriteRevision() !== revision) continue
      const removed = ports.reconcileRemoteSocial(rows, blocked)
      if (removed > 0) console.log('[restore] 联系人/屏蔽对账', { removed })
      return
    }
  }

  /** Callers that ask while it runs share it. */
  function restoreContactsFromStore(
    ownerDid: string,
    blocks?: readonly string[],
    isStillAccount: () => boolean | Promise<boolean> = () => true,
  ): Promise<void> {
    const key = didKey(ownerDid)
    const current =
      running.get(key) ??
      restore(ownerDid, blocks, isStillAccount).finally(() => running.delete(key))
    running.set(key, current)
    return current
  }

  return {
    restoreContactsFromStore,

    /** One that is under way may have read before the change. */
    async refreshAfterContactChange(ownerDid: string): Promise<void> {
      try {
        await running.get(didKey(ownerDid))
      } catch (error) {
        console.warn('[restore] prior contact refresh failed:', messageOf(error))
      }
      await restoreContactsFromStore(ownerDid)
    },
  }
}
