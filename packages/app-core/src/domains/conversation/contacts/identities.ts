import { didKey } from '../../../lib/index.ts'
import { type Contact, isSameContact, type PeerCard, withCard } from './contact.ts'
import type { Merged } from './merge.ts'
import type { ContactService } from './service.ts'

const FRESH_MS = 5 * 60_000

export interface IdentityPorts
  extends Pick<ContactService, 'fetchPeerCard' | 'fetchPeerCardsMany'> {
  contactsReady(): Promise<void>
  getContacts(): readonly Contact[]
  apply(merged: Merged): void
  serverTimeNow(): number
}

/** Keeps names and pictures of the contacts as the contacts themselves present them. */
export function createIdentities(ports: IdentityPorts) {
  const { contactsReady, getContacts, apply, serverTimeNow } = ports
  /** When each was asked for last. Whoever is removed and added again begins without a name. */
  const refreshedAt = new Map<string, number>()
  const stayOf = ({ did, addedAt }: Contact): string => `${didKey(did)} ${addedAt}`

  /**
   * Cards, by the DIDs' hex, for the contacts that they belong to. Many are taken at once: each call
   * makes a new list, and wakes whoever looks at it.
   */
  function takeCards(cards: ReadonlyMap<string, PeerCard>): void {
    const written: Contact[] = []
    const contacts = getContacts().map((contact) => {
      const card = cards.get(didKey(contact.did))
      const next = card && withCard(contact, card)
      if (!next || isSameContact(contact, next)) return contact
      written.push(next)
      return next
    })
    apply({ contacts, written, dropped: [] })
  }

  return {
    takeCards,
    resetIdRefreshMarks: (): void => refreshedAt.clear(),

    updateContactIdentity: (did: string, card: PeerCard): void =>
      takeCards(new Map([[didKey(did), card]])),

    async resolvePeerCard(did: string): Promise<PeerCard> {
      try {
        return await ports.fetchPeerCard(did)
      } catch {
        return {}
      }
    },

    /** One request for all, and for each contact only now and then. */
    async hydrateContactIdentities(): Promise<void> {
      const load = contactsReady()
      const now = serverTimeNow()
      const stale = getContacts().filter(
        (contact) => now - (refreshedAt.get(stayOf(contact)) ?? 0) >= FRESH_MS,
      )
      if (stale.length === 0) return
      const cards = await ports
        .fetchPeerCardsMany(stale.map(({ did }) => did))
        .catch(() => undefined)
      if (!cards || contactsReady() !== load || getContacts().length === 0) return
      for (const contact of stale) refreshedAt.set(stayOf(contact), serverTimeNow())
      takeCards(cards)
    },
  }
}
