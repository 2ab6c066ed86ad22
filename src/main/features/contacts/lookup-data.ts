import { canonicalDid, didKey, isValidDid } from '@quorl/app-core/lib'
import { CONTACT_LOOKUP_MIN_LENGTH, type LookupResult } from '../../../bridge/contacts/index.ts'
import { oncePerTurn } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { avatarUrlOf, type ContactsAccount, isLocalRead } from './contacts-account.ts'

/** Somebody whom a search has found. */
export interface FoundPerson extends Omit<LookupResult, 'id'> {
  /** The picture that their card names. */
  readonly avatarRef?: string
}

export type ContactLookupData = ReturnType<typeof createContactLookupData>

/** Finds people by name or DID, but neither the account itself nor whom it has blocked. */
export function createContactLookupData(account: ContactsAccount) {
  const { owner, data, directory } = account
  const { contacts } = directory
  const isReady = () => isLocalRead(account) && directory.blockReady()

  function excluded(): Set<string> {
    const blocked = contacts.getContacts().filter(({ state }) => state === 'blocked')
    return new Set([owner, ...blocked.map(({ did }) => did)].map(didKey))
  }

  function assertReady(): void {
    if (directory.localFailed()) throw new DesktopSessionError('ERR_CONTACTS_LOAD')
    if (!isReady()) throw new DesktopSessionError('ERR_BUSY')
  }

  return {
    async search(keyword: string): Promise<readonly FoundPerson[]> {
      if (keyword.length < CONTACT_LOOKUP_MIN_LENGTH) return []
      await directory.localReady()
      assertReady()
      const cards = await contacts.searchGlobal(keyword).catch((error) => {
        if (isValidDid(keyword)) return [] // who that is needs no name
        throw error
      })
      assertReady()
      const seen = excluded()

      function found(written: string, person: Omit<FoundPerson, 'avatarUrl' | 'did'>) {
        if (!isValidDid(written)) return []
        const did = canonicalDid(written.trim())
        const key = didKey(did)
        if (seen.has(key)) return []
        seen.add(key)
        return [{ ...person, did: key, avatarUrl: avatarUrlOf(account, did) }]
      }
      // Somebody whom the name service doesn't know can still be written to.
      if (cards.length === 0) return found(keyword, { profiled: false })
      return cards.flatMap(({ did, nickname, username, avatarRef }) =>
        found(did, { nickname, username, avatarRef, profiled: true }),
      )
    },

    /** Keeps what is shown current: somebody who is blocked meanwhile is gone until that ends. */
    watchResults(
      rows: readonly FoundPerson[],
      update: (rows: readonly FoundPerson[]) => void,
    ): () => void {
      let isOver = false

      function project(): void {
        if (isOver) return
        const hidden = excluded()
        const visible = isReady() ? rows.filter(({ did }) => !hidden.has(did)) : []
        const avatarUrl = (did: string) => avatarUrlOf(account, canonicalDid(did))
        update(visible.map((row) => ({ ...row, avatarUrl: avatarUrl(row.did) })))
      }

      const pictures = rows.flatMap(({ did, avatarRef }) =>
        avatarRef ? [[canonicalDid(did), avatarRef] as const] : [],
      )
      const releases = [
        contacts.subscribe(project),
        data.display.subscribe(oncePerTurn(project)),
        data.display.watchPeerAvatars(new Map(pictures)),
      ]
      project()
      return () => {
        isOver = true
        for (const release of releases) release()
      }
    },
  }
}
