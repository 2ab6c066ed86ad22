import type { Contact } from '@quorl/app-core/domains/conversation'
import { canonicalDid, isValidDid, messageOf } from '@quorl/app-core/lib'
import type { GroupPickerContact } from '../../../bridge/groups/index.ts'
import { type AccountData, oncePerTurn } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { contactLines, desktopContactId } from '../contacts/index.ts'

/** Whom the account can bring into a group: its contacts, the oldest first. */
export function createPickerContacts({ accountDid, contacts: directory, display }: AccountData) {
  const owner = canonicalDid(accountDid)
  /** What is worked out for a record is kept as long as that. */
  const known = new WeakMap<Contact, { row: GroupPickerContact; searchable: string }>()
  let refreshing: Promise<void> | undefined

  function describe(contact: Contact) {
    const before = known.get(contact)
    if (before) return before
    const { username, remark, nickname } = contact
    const did = canonicalDid(contact.did.trim())
    const { title, subtitle } = contactLines({ ...contact, did })
    const described = {
      row: {
        id: desktopContactId(owner, did),
        name: title,
        did,
        selectable: true,
        ...(subtitle !== null && { subtitle }),
        ...(username && { username }),
      },
      searchable: [did, remark, nickname, username, title].join('\n').toLowerCase(),
    }
    known.set(contact, described)
    return described
  }

  function rows(query = ''): GroupPickerContact[] {
    if (!directory.contacts.contactsLoadedFor(accountDid)) {
      throw new DesktopSessionError('ERR_BUSY')
    }
    const term = query.trim().toLowerCase()
    const seen = new Set([owner])
    return directory.contacts
      .getContacts()
      .filter(({ state, did }) => state === 'single' && isValidDid(did))
      .sort((one, other) => one.addedAt - other.addedAt)
      .map(describe)
      .filter(({ row: { did } }) => !seen.has(did) && seen.add(did))
      .filter(({ searchable }) => searchable.includes(term))
      .map(({ row }) => {
        const avatarUrl = display.peerAvatarUrl(row.did)
        return avatarUrl ? { ...row, avatarUrl } : row
      })
  }

  /** Brings the contacts in line with the store, once unless that fails. */
  function refreshed(): Promise<void> {
    refreshing ??= directory
      .localReady()
      .then(directory.restore)
      .catch((error) => {
        refreshing = undefined
        console.warn('[desktop-group-create] contact_refresh_failed', { message: messageOf(error) })
        throw error
      })
    return refreshing
  }

  return {
    /** Those whom the search finds. Only where nobody is found does it wait for the store. */
    async find(query = ''): Promise<readonly GroupPickerContact[]> {
      await directory.localReady()
      const found = rows(query)
      if (found.length > 0) return found
      await refreshed()
      return rows(query)
    },

    /** The DIDs of all that were chosen, or a failure if one of them can't be chosen any more. */
    async didsOf(contactIds: readonly string[]): Promise<string[]> {
      await refreshed()
      const chosen = new Set(contactIds)
      const dids = rows().flatMap(({ id, did }) => (chosen.has(id) ? [did] : []))
      if (dids.length !== chosen.size) throw new DesktopSessionError('ERR_FORBIDDEN')
      return dids
    },

    /** Tells when somebody comes or goes, or looks different, until the answer is called. */
    watch(listener: () => void): () => void {
      const tell = oncePerTurn(listener)
      const releases = [
        directory.contacts.subscribe(tell),
        display.subscribe(tell),
        display.watchForwardContacts(),
      ]
      refreshed().catch(() => {}) // whoever needs it tries again
      return () => {
        for (const release of releases) release()
      }
    },
  }
}
