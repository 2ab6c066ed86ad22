import type { Contact } from '@quorl/app-core/domains/conversation'
import { createListeners, messageOf, singleFlight } from '@quorl/app-core/lib'
import type { ContactListSnapshot } from '../../../bridge/contacts/index.ts'
import { oncePerTurn } from '../../account/data/index.ts'
import { contactSections, keywordOf, lastWritten } from './contact-sections.ts'
import { avatarUrlOf, type ContactsAccount, isLocalRead } from './contacts-account.ts'
import { createContactLister, type ListedContact, searchMatch } from './listed-contacts.ts'
import { createPresencePoll } from './presence-poll.ts'

/** What somebody looks at: a list, as far as the search finds it, or one person. */
type Watched =
  | { query(): string }
  | {
      /** Canonical. */
      readonly peer: string
      /** Whether the account may still see them. */
      isReachable(): boolean
    }

const ERROR = { code: 'ERR_CONTACTS_LOAD' } as const
const warn = (event: string): void => console.warn(`[desktop-contacts] ${event}`, ERROR)

type Data = ContactsAccount['data']
type Directory = ContactsAccount['directory']

/** What the list needs of the account. */
export interface ListedAccount extends Pick<ContactsAccount, 'owner'> {
  readonly messages: Pick<ContactsAccount['messages'], 'snapshot' | 'subscribe'>
  readonly data: Pick<Data, 'connection' | 'subscribeStatus'> & {
    readonly display: Pick<
      Data['display'],
      'peerAvatarUrl' | 'peerCard' | 'subscribe' | 'watchForwardContacts'
    >
    readonly presence: Pick<
      Data['presence'],
      'loadPresenceMany' | 'presenceSnapshot' | 'subscribeVersion'
    >
  }
  readonly directory: Pick<Directory, 'localFailed' | 'localReady' | 'restore'> & {
    readonly contacts: Pick<
      Directory['contacts'],
      'contactsLoadedFor' | 'getContact' | 'getContacts' | 'subscribe'
    >
  }
}

export type ContactListData = ReturnType<typeof createContactListData>

/** The contacts of one account as its windows list them. It works as long as a window looks. */
export function createContactListData(account: ListedAccount) {
  const { owner, messages, data, directory } = account
  const { contacts } = directory
  const list = createContactLister(owner)
  const listeners = createListeners<[]>((error) =>
    console.warn('[desktop-contacts] listener_failed', { message: messageOf(error) }),
  )
  const watched = new Set<Watched>()
  let releaseSources = () => {}
  /** Whether the contacts have been read from the store since the account came. */
  let isRestored = false
  let hasFailed = false
  let listed: { readonly of: readonly Contact[]; readonly contacts: readonly ListedContact[] } = {
    of: [],
    contacts: [],
  }

  function listedContacts(): readonly ListedContact[] {
    const all = contacts.getContacts()
    if (listed.of !== all) listed = { of: all, contacts: list(all) }
    return listed.contacts
  }

  function watchedDids(): string[] {
    if (watched.size === 0 || !isLocalRead(account)) return []
    const dids = [...watched].flatMap((each) => {
      if ('peer' in each) return each.isReachable() ? [each.peer] : []
      const keyword = keywordOf(each.query())
      return listedContacts().flatMap((contact) =>
        searchMatch(contact, keyword) ? [contact.did] : [],
      )
    })
    return [...new Set(dids)]
  }

  const tell = oncePerTurn(listeners.emit)
  const presence = createPresencePoll({
    watched: watchedDids,
    load: async (dids) => data.presence.loadPresenceMany(dids),
  })
  const updatePresence = oncePerTurn(presence.update)

  function watchSources(): () => void {
    const releases = [
      contacts.subscribe(() => {
        updatePresence()
        tell()
      }),
      data.presence.subscribeVersion(tell),
      data.display.subscribe(tell),
    ]
    return () => {
      for (const release of releases) release()
    }
  }

  function watch(what: Watched, listener: () => void): () => void {
    if (watched.size === 0) releaseSources = watchSources()
    watched.add(what)
    const remove = listeners.add(listener)
    presence.update()
    return () => {
      remove()
      watched.delete(what)
      if (watched.size === 0) releaseSources()
      presence.update()
    }
  }

  /** Never fails: the list shows what became of it. */
  const refresh = singleFlight<void, void>(async () => {
    hasFailed = false
    tell()
    try {
      await directory.localReady()
      tell()
      presence.update()
      await directory.restore()
      isRestored = true
    } catch {
      hasFailed = true
      warn('list refresh failed')
    }
    tell()
  })

  /** What failed for want of a connection is read as soon as there is one. */
  function refreshOnceConnected(): () => void {
    let wasAway = false
    function follow(): void {
      const isAway = data.connection() !== 'connected'
      if (wasAway && !isAway && hasFailed) void refresh()
      wasAway = isAway
    }
    follow()
    return data.subscribeStatus(follow)
  }

  return {
    refresh: () => refresh(),
    refreshPresence: presence.refresh,
    /** A list is searched for something else. */
    queryChanged: presence.update,

    snapshot(sort: ContactListSnapshot['sort'], query: string): ContactListSnapshot {
      const isLocal = isLocalRead(account)
      const all = isLocal ? listedContacts() : []
      const value = contactSections(all, {
        sort,
        query,
        avatarUrl: (did) => avatarUrlOf(account, did),
        presence: (did) => data.presence.presenceSnapshot(did),
        lastWritten: () => lastWritten(messages.snapshot()),
      })
      const total = value.reduce((sum, { rows }) => sum + rows.length, 0)
      const isKnown = isLocal && (all.length > 0 || isRestored)
      const snapshot = (sections: ContactListSnapshot['sections']): ContactListSnapshot => ({
        sort,
        query,
        sections,
        total,
      })
      if (hasFailed || directory.localFailed()) {
        return snapshot({ status: 'failed', error: ERROR, ...(isKnown && { previous: value }) })
      }
      return snapshot(isKnown ? { status: 'ready', value } : { status: 'loading' })
    },

    /** For a list. The first one reads the contacts from the store, and so does any after a failure. */
    subscribe(listener: () => void, query = () => ''): () => void {
      const releases = [
        watch({ query }, listener),
        messages.subscribe(tell),
        data.display.watchForwardContacts(),
        refreshOnceConnected(),
      ]
      if (!isRestored || hasFailed) void refresh()
      return () => {
        for (const release of releases) release?.()
      }
    },

    /** Tells only when something that is shown of this person has changed. */
    subscribePeer(peer: string, listener: () => void, isReachable: () => boolean): () => void {
      function facts(): readonly unknown[] {
        const seen = data.presence.presenceSnapshot(peer)
        const card = data.display.peerCard(peer)
        return [
          contacts.contactsLoadedFor(owner),
          directory.localFailed(),
          contacts.getContact(peer),
          seen?.visible,
          seen?.coarse,
          card?.nickname,
          card?.username,
          data.display.peerAvatarUrl(peer),
        ]
      }
      let before = facts()
      const release = watch({ peer, isReachable }, () => {
        const next = facts()
        const isSame = next.every((fact, index) => fact === before[index])
        before = next
        if (!isSame) listener()
      })
      if (!contacts.contactsLoadedFor(owner)) {
        directory.localReady().then(tell, () => {
          warn('local profile read failed')
          tell()
        })
      }
      return release
    },
  }
}
