import { sealContactRemark } from '../../../crypto/index.ts'
import {
  BATCH_PROFILE_LIMIT,
  BatchProfileUnavailable,
  type BlockGateway,
  type NameCard,
  type NameGateway,
  type ProfileGateway,
  type RelationEdge,
  type RelationGateway,
  type StorePorts,
  type StoreProfile,
} from '../../../gateways/index.ts'
import {
  AppCoreError,
  didKey,
  isValidDid,
  mapConcurrent,
  messageOf,
  normalizeDid,
} from '../../../lib/index.ts'
import { askStores } from './ask-stores.ts'
import type { PeerCard } from './contact.ts'

export interface ContactServicePorts
  extends BlockGateway,
    RelationGateway,
    Pick<NameGateway, 'resolveIdentity' | 'searchIdentity'>,
    Pick<ProfileGateway, 'batchGetProfiles' | 'getProfile'>,
    Pick<StorePorts, 'resolveStoreForDid'> {
  /** The key that seals remarks, or null where this device has none. */
  loadRemarkPdk(did: string): Promise<Uint8Array | null>
}

export type ContactService = ReturnType<typeof createContactService>

/** Tells the account's other devices what has changed. */
export type ChangeNotifier = (ownerDid: string) => Promise<void>

const PAGE = 100
const MAX_PAGES = 1000
const CONCURRENCY = 6

/** The name service knows usernames best, and the store everything else. */
function cardOf(profile: StoreProfile | undefined, name: NameCard | null | undefined): PeerCard {
  return {
    nickname: profile?.exists ? (profile.nickname ?? '') : undefined,
    username: name?.username ?? profile?.username,
    avatarRef: profile?.avatarRef ?? name?.avatarRef,
  }
}

/** What the account's contacts need of the services, and whom changes are reported to. */
export function createContactService(ports: ContactServicePorts) {
  const { resolveIdentity, searchIdentity, loadRemarkPdk, getProfile } = ports
  const notifiers: { contacts?: ChangeNotifier | null; blocks?: ChangeNotifier | null } = {}

  function contactsChanged(ownerDid: string): void {
    notifiers.contacts?.(ownerDid).catch((error) => {
      const what = '[contact] Failed to notify other devices of a contact change:'
      console.warn(what, messageOf(error))
    })
  }

  async function putEdge(ownerDid: string, peerDid: string, written: string, needsKey: boolean) {
    const remark = written.trim()
    const pdk = remark || needsKey ? await loadRemarkPdk(ownerDid) : null
    if (!pdk && needsKey) {
      throw new AppCoreError('ERR_REMARK_KEY_UNAVAILABLE', 'nothing seals remarks on this device')
    }
    const peer = normalizeDid(peerDid)
    const answer = await ports.putRelationEdge({
      ownerDid: normalizeDid(ownerDid),
      peerDid: peer,
      state: 'single',
      ...(pdk && remark && { remarkEnc: sealContactRemark(pdk, remark, peer) }),
    })
    contactsChanged(ownerDid)
    return answer
  }

  return {
    searchIdentity,

    setContactsChangedNotifier(notifier: ChangeNotifier | null): void {
      notifiers.contacts = notifier
    },
    setBlockChangedNotifier(notifier: ChangeNotifier | null): void {
      notifiers.blocks = notifier
    },

    async resolveToDid(written: string): Promise<{ did: string } | { error: 'not-found' }> {
      const text = written.trim()
      if (isValidDid(text)) return { did: normalizeDid(text) }
      const card = await resolveIdentity(text)
      return card ? { did: normalizeDid(card.did) } : { error: 'not-found' }
    },

    fetchPeerProfile: (peerDid: string): Promise<StoreProfile> => getProfile(peerDid),

    /** Never fails: what cannot be read is missing. */
    async fetchPeerCard(peerDid: string): Promise<PeerCard> {
      const did = normalizeDid(peerDid)
      return cardOf(...(await Promise.all([getProfile(did), resolveIdentity(did)])))
    },

    /** By the DIDs' hex; those of whom nothing is known are missing. */
    async fetchPeerCardsMany(
      dids: readonly string[],
      concurrency = CONCURRENCY,
    ): Promise<ReadonlyMap<string, PeerCard>> {
      const peers = [...new Set(dids.filter(Boolean).map(normalizeDid))]
      const profiles = await askStores(peers, {
        limit: BATCH_PROFILE_LIMIT,
        concurrency,
        resolveStoreForDid: ports.resolveStoreForDid,
        askMany: ports.batchGetProfiles,
        isTooOld: (error) => error instanceof BatchProfileUnavailable,
        async askOne(did) {
          const profile = await getProfile(did)
          return profile.exists ? profile : undefined
        },
      })
      const names = await mapConcurrent(peers, concurrency, resolveIdentity)
      return new Map(
        peers.flatMap((did, index) => {
          const hex = didKey(did)
          const [profile, name] = [profiles.get(hex), names[index]]
          return profile || name ? [[hex, cardOf(profile, name)]] : []
        }),
      )
    },

    /** A remark that this device cannot seal stays here. */
    pushAddContact: (ownerDid: string, peerDid: string, remark = '') =>
      putEdge(ownerDid, peerDid, remark, false),

    pushRemark: (ownerDid: string, peerDid: string, remark = '') =>
      putEdge(ownerDid, peerDid, remark, true),

    async pushDelete(peerDid: string, ownerDid?: string): Promise<{ ok: true }> {
      await ports.deleteRelationEdge(normalizeDid(peerDid), ownerDid)
      if (ownerDid) contactsChanged(ownerDid)
      return { ok: true }
    },

    /** All of them or none. */
    pullContacts: (ownerDid: string): Promise<{ edges: RelationEdge[]; cursor: 0 }> =>
      ports.listRelations(ownerDid),

    async pushBlock(peerDid: string, blocked: boolean, ownerDid?: string): Promise<{ ok: true }> {
      await (blocked ? ports.putBlock : ports.removeBlock)(normalizeDid(peerDid))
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
        const { entries, nextCursor } = await ports.listBlocks(cursor, PAGE)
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
