import {
  createListeners,
  didKey,
  messageOf,
  normalizeDid,
  personName,
  shortDid,
} from '../../../lib/index.ts'
import type { Contact, PeerCard } from '../contacts/index.ts'

export interface PeerProfilesPorts {
  getContact(did: string): Contact | undefined
  /** Gives an empty card where it fails. */
  resolvePeerCard(did: string): Promise<PeerCard>
  /** By the DIDs' hex, in lower case. */
  fetchPeerCardsMany(dids: readonly string[]): Promise<ReadonlyMap<string, PeerCard>>
  /** Those of contacts keep their records up to date. */
  takeCards(cards: ReadonlyMap<string, PeerCard>): void
  serverTimeNow(): number
}

const FRESH_MS = 30_000

const isEmpty = ({ nickname, username, avatarRef }: PeerCard) =>
  nickname === undefined && username === undefined && avatarRef === undefined

const isSameCard = (a: PeerCard, b: PeerCard) =>
  a.nickname === b.nickname && a.username === b.username && a.avatarRef === b.avatarRef

export type PeerProfiles = ReturnType<typeof createPeerProfiles>

/** How the peers present themselves whom the user sees. It answers at once, and fetches behind. */
export function createPeerProfiles(ports: PeerProfilesPorts) {
  const { serverTimeNow } = ports
  const listeners = createListeners<[]>((error) =>
    console.warn('[peer-profiles] listener failed:', messageOf(error)),
  )
  const cards = new Map<string, PeerCard>()
  /** When each was asked for last, whether it was found or not. */
  const askedAt = new Map<string, number>()
  const inFlight = new Set<string>()
  let missing: Set<string> | undefined
  let version = 0

  function isDue(did: string, now = serverTimeNow()): boolean {
    const key = didKey(did)
    const asked = askedAt.get(key)
    return !inFlight.has(key) && (asked === undefined || Math.abs(now - asked) >= FRESH_MS)
  }

  function takeIn(found: ReadonlyMap<string, PeerCard>): void {
    const told = new Map([...found].filter(([, card]) => !isEmpty(card)))
    let hasChanged = false
    for (const [key, { nickname, username, avatarRef }] of told) {
      const before = cards.get(key)
      const card = { nickname: nickname ?? before?.nickname, username, avatarRef }
      if (before && isSameCard(before, card)) continue
      cards.set(key, card)
      hasChanged = true
    }
    if (told.size > 0) ports.takeCards(told)
    if (!hasChanged) return
    version++
    listeners.emit()
  }

  /** What fails is asked for again, but not at once. */
  async function fetchDue(
    wanted: readonly string[],
    fetchCards: (dids: readonly string[]) => Promise<ReadonlyMap<string, PeerCard>>,
    failure: string,
  ): Promise<void> {
    const now = serverTimeNow()
    const due = new Map<string, string>()
    for (const did of wanted) {
      if (did && isDue(did, now)) due.set(didKey(did), normalizeDid(did))
    }
    if (due.size === 0) return
    for (const key of due.keys()) {
      inFlight.add(key)
      askedAt.set(key, now)
    }
    try {
      takeIn(await fetchCards([...due.values()]))
    } catch (error) {
      console.warn(failure, messageOf(error))
    } finally {
      for (const key of due.keys()) inFlight.delete(key)
    }
  }

  const warmPeerCards = (dids: readonly string[]): Promise<void> =>
    fetchDue(
      dids,
      ports.fetchPeerCardsMany,
      '[peer-profiles] 批量预热资料失败(名字暂显 DID,过时效后重试):',
    )

  /** All that are missed within one turn are fetched together. */
  function notePeerCardMiss(did: string): void {
    if (!isDue(did)) return
    if (!missing) {
      missing = new Set()
      setTimeout(() => {
        const dids = [...(missing ?? [])]
        missing = undefined
        void warmPeerCards(dids)
      }, 0)
    }
    missing.add(normalizeDid(did))
  }

  return {
    subscribe: listeners.add,
    getVersion: () => version,
    getPeerCard: (did: string): PeerCard | undefined => cards.get(didKey(did)),
    notePeerCardMiss,
    warmPeerCards,

    /** Whoever was asked for in vain is due at once. */
    forgetMisses(): void {
      for (const key of askedAt.keys()) if (!cards.has(key)) askedAt.delete(key)
    },

    ensureFresh: (did: string): Promise<void> =>
      fetchDue(
        [did],
        async () => new Map([[didKey(did), await ports.resolvePeerCard(did)]]),
        '[peer-profiles] 单条资料刷新失败，保留旧缓存:',
      ),

    /** Whoever is not known yet has the fallback for a name, and is looked up. */
    personDisplayName(did: string, fallback = shortDid(did)): string {
      const record = ports.getContact(did)
      const card = cards.get(didKey(did))
      if (!record && !card) notePeerCardMiss(did)
      // The record of somebody whom another device has blocked holds no name.
      return personName(record ?? {}, personName(card ?? {}, fallback))
    },
  }
}
