import type { BlockGateway, NameCard } from '../../../gateways/index.ts'
import { messageOf, normalizeDid } from '../../../lib/index.ts'
import type { PeerCard } from './contact.ts'

interface RelationWrite {
  readonly ok: boolean
  /** The store's time of the contact. */
  readonly updatedAt?: number
}

/** What the account's contacts need of the services. */
export interface ContactService {
  fetchPeerCard(peerDid: string): Promise<PeerCard>
  /** By the DIDs' hex. */
  fetchPeerCardsMany(dids: readonly string[]): Promise<ReadonlyMap<string, PeerCard>>
  searchIdentity(keyword: string): Promise<readonly NameCard[]>
  pushAddContact(ownerDid: string, peerDid: string, remark?: string): Promise<RelationWrite>
  pushRemark(ownerDid: string, peerDid: string, remark?: string): Promise<RelationWrite>
  pushDelete(peerDid: string, ownerDid?: string): Promise<{ ok: boolean }>
  pushBlock(peerDid: string, blocked: boolean, ownerDid?: string): Promise<{ ok: boolean }>
  pullBlocks(): Promise<string[]>
}

/** Tells the account's other devices what has changed. */
export type ChangeNotifier = (ownerDid: string) => Promise<void>

const PAGE = 100
const MAX_PAGES = 1000

/** The account's block list at the store, and whom its changes are reported to. */
export function createContactService({ putBlock, removeBlock, listBlocks }: BlockGateway) {
  const notifiers: { contacts?: ChangeNotifier | null; blocks?: ChangeNotifier | null } = {}

  return {
    setContactsChangedNotifier(notifier: ChangeNotifier | null): void {
      notifiers.contacts = notifier
    },
    setBlockChangedNotifier(notifier: ChangeNotifier | null): void {
      notifiers.blocks = notifier
    },

    async pushBlock(peerDid: string, blocked: boolean, ownerDid?: string): Promise<{ ok: true }> {
      await (blocked ? putBlock : removeBlock)(normalizeDid(peerDid))
      try {
        if (ownerDid) await notifiers.blocks?.(ownerDid)
      } catch (error) {
        console.warn('[contact] 屏蔽名单多端通知失败:', ownerDid, messageOf(error))
      }
      return { ok: true }
    },

    /** All of them or none: a part must never be taken for the whole. */
    async pullBlocks(): Promise<string[]> {
      const blocked: string[] = []
      const seen = new Set<string>()
      let cursor = ''
      while (seen.size < MAX_PAGES) {
        const { entries, nextCursor } = await listBlocks(cursor, PAGE)
        blocked.push(...entries.map(({ blockedDid }) => blockedDid))
        if (!nextCursor) return blocked
        if (seen.has(nextCursor)) throw new Error('BlockRegistry 返回重复游标')
        seen.add(nextCursor)
        cursor = nextCursor
      }
      throw new Error('BlockRegistry 分页超过安全上限')
    },
  }
}
