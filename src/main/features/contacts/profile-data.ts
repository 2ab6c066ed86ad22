import { type Contact, directSessionId } from '@quorl/app-core/domains/conversation'
import { canonicalDid, didKey, personName, shortDid } from '@quorl/app-core/lib'
import type { ContactProfile } from '../../../bridge/contacts/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { publicCode } from '../../ipc/index.ts'
import { contactPresence } from './contact-sections.ts'
import { avatarUrlOf, type ContactsAccount } from './contacts-account.ts'
import type { ContactListData } from './list-data.ts'
import type { FoundPerson } from './lookup-data.ts'
import { desktopContactId } from './person.ts'
import {
  type ChatProfileSource,
  type ChatTarget,
  chatSource,
  contactSource,
  type GroupPeople,
} from './person-source.ts'
import { ENTRIES } from './profile-entries.ts'

interface Access {
  readonly source: ChatProfileSource
  /** Whom it is for: contacts, everybody but blocked people, or just everybody. */
  readonly admits: 'contacts' | 'unblocked' | 'all'
  /** What the search has told of them. */
  readonly found?: FoundPerson
  /** The chat with them, which keeps their name for when nobody can be asked. */
  readonly conversationId?: string
}

export type ProfileAccess = ReturnType<ReturnType<typeof createContactProfileData>['contact']>

/** What the profiles of one account's people show, and what can be done there. */
export function createContactProfileData(account: ContactsAccount, list: ContactListData) {
  const { owner, messages, data, directory } = account
  const { contacts } = directory
  const { prefs } = data

  function profileAccess({ source, admits, found, conversationId }: Access) {
    function resolve(): { readonly peer: string; readonly record?: Contact } {
      if (directory.localFailed()) throw new DesktopSessionError('ERR_CONTACT_PROFILE_LOAD')
      const isLoaded = contacts.contactsLoadedFor(owner)
      if (!isLoaded && admits === 'contacts') throw new DesktopSessionError('ERR_BUSY')
      const peer = source()
      if (!isLoaded) throw new DesktopSessionError('ERR_BUSY')
      if (peer === owner) throw new DesktopSessionError('ERR_CONTACT_SELF')
      const record = contacts.getContact(peer)
      if (record?.state === 'blocked' && admits !== 'all') {
        throw new DesktopSessionError('ERR_FORBIDDEN')
      }
      if (admits === 'contacts') {
        if (!record) throw new DesktopSessionError('ERR_CONTACT_NOT_FOUND')
      } else if (record?.state !== 'blocked' && !directory.blockReady()) {
        throw new DesktopSessionError('ERR_BUSY')
      }
      return { peer, record }
    }

    /** Blocked people can only be looked at. */
    function reachable() {
      const person = resolve()
      if (person.record?.state === 'blocked') throw new DesktopSessionError('ERR_FORBIDDEN')
      return person
    }

    function knownContact(): string {
      const { record } = reachable()
      if (!record) throw new DesktopSessionError('ERR_FORBIDDEN')
      return record.did
    }

    const isMuted = (peer: string) => prefs.isConvMuted(directSessionId(owner, peer))

    function read(): ContactProfile {
      const { peer, record } = resolve()
      const relation = record ? (record.state === 'single' ? 'contact' : 'blocked') : 'stranger'
      const contact = relation === 'contact' ? record : undefined
      const card = admits === 'contacts' ? undefined : data.display.peerCard(peer)
      const person = {
        did: didKey(peer),
        remark: contact?.remark,
        nickname: contact?.nickname ?? card?.nickname ?? found?.nickname ?? record?.nickname,
        username: contact?.username ?? (card ?? found ?? record)?.username,
      }
      const chat = conversationId && messages.getConversation(conversationId)
      return {
        ...person,
        relation,
        contactId: contact && desktopContactId(owner, peer),
        title: personName(person, chat ? data.display.project(chat).name : shortDid(peer)),
        avatarUrl: avatarUrlOf(account, peer),
        presence:
          relation === 'blocked'
            ? { kind: 'unknown' }
            : contactPresence(data.presence.presenceSnapshot(peer)),
        muted: isMuted(peer),
        entries: ENTRIES[relation],
      }
    }

    /** What the list's own watch of the person does not tell. */
    function standing(): string {
      try {
        const { peer, record } = resolve()
        return `${record?.state} ${isMuted(peer)}`
      } catch (error) {
        return publicCode(error, () => true, 'ERR_CONTACT_PROFILE_LOAD')
      }
    }

    function isReachable(): boolean {
      try {
        return reachable() !== undefined
      } catch {
        return false
      }
    }

    return {
      read,

      /** Tells whenever `read` may answer something else. */
      subscribe(changed: () => void): () => void {
        const { peer } = resolve()
        let before = standing()
        const releases = [
          list.subscribePeer(peer, changed, isReachable),
          data.subscribe(() => {
            const next = standing()
            const isSame = next === before
            before = next
            if (!isSame) changed()
          }),
        ]
        if (isReachable()) {
          releases.push(data.display.watchPeerAvatars(new Map([[peer, found?.avatarRef]])))
          data.display.refreshPeer(peer)
        }
        return () => {
          for (const release of releases) release()
        }
      },

      /** For whoever has been told "ERR_BUSY": tells when it may be over. */
      watchAccess(changed: () => void): () => void {
        const releases = [data.subscribeStatus(changed), contacts.subscribe(changed)]
        return () => {
          for (const release of releases) release()
        }
      },

      async refresh(): Promise<void> {
        if (directory.localFailed() || !contacts.contactsLoadedFor(owner)) await list.refresh()
        const { peer, record } = resolve()
        if (record?.state === 'blocked') return
        data.display.refreshPeer(peer)
        await list.refreshPresence()
      },

      setMuted(value: boolean): void {
        const { peer } = reachable()
        if (isMuted(peer) !== value) prefs.setMuted(directSessionId(owner, peer), value)
      },

      /** Gives the conversation, which is in the list again if it was put away. */
      openChat(): string {
        const { peer, record } = reachable()
        const conversationId = messages.addConversation(peer, record?.remark)
        prefs.reviveConversation(directSessionId(owner, peer))
        return conversationId
      },

      async add(remark: string): Promise<void> {
        const { peer, record } = reachable()
        if (!record) await contacts.addContact(peer, remark)
        messages.addConversation(peer, record?.remark ?? remark)
      },

      setRemark: async (remark: string) => contacts.setContactRemark(knownContact(), remark),
      remove: async () => contacts.removeContact(knownContact()),
    }
  }

  return {
    contact: (contactId: string) =>
      profileAccess({ source: contactSource(account, contactId), admits: 'contacts' }),

    stranger: (found: FoundPerson) =>
      profileAccess({ source: () => canonicalDid(found.did), admits: 'unblocked', found }),

    chat: (target: ChatTarget, groups?: GroupPeople) =>
      profileAccess({
        source: chatSource(account, target, groups),
        ...(target.kind === 'conversation'
          ? { admits: 'all', conversationId: target.conversationId }
          : { admits: 'unblocked' }),
      }),
  }
}
