import type { AppCore } from '@quorl/app-core/api'
import { canonicalDid } from '@quorl/app-core/lib'
import { builtinAvatarIdFor } from '@quorl/ui-shared/assets/avatars'
import { builtinAvatarUrl } from '../../account/avatars/index.ts'
import type { AccountData, ContactDirectory } from '../../account/data/index.ts'

/** Whose contacts they are, and all that is known of them. */
export interface ContactsAccount {
  /** Canonical. */
  readonly owner: string
  readonly messages: Pick<
    AppCore['messages'],
    'addConversation' | 'getConversation' | 'snapshot' | 'subscribe'
  >
  readonly data: Pick<
    AccountData,
    | 'connection'
    | 'display'
    | 'messageNames'
    | 'prefs'
    | 'presence'
    | 'subscribe'
    | 'subscribeStatus'
  >
  readonly directory: ContactDirectory
}

export function contactsAccountOf({ messages }: AppCore, data: AccountData): ContactsAccount {
  return { owner: canonicalDid(data.accountDid), messages, data, directory: data.contacts }
}

/** What tells whether the contacts have been read. */
interface ReadContacts extends Pick<ContactsAccount, 'owner'> {
  readonly directory: Pick<ContactDirectory, 'localFailed'> & {
    readonly contacts: Pick<ContactDirectory['contacts'], 'contactsLoadedFor'>
  }
}

/** What knows how they look. */
interface ShownContacts extends Pick<ContactsAccount, 'owner'> {
  readonly data: { readonly display: Pick<AccountData['display'], 'peerAvatarUrl'> }
}

/** Whether everything that is stored here of the contacts has been read. */
export const isLocalRead = ({ owner, directory }: ReadContacts): boolean =>
  directory.contacts.contactsLoadedFor(owner) && !directory.localFailed()

/** Of a canonical DID. Whoever has no picture that could be shown has one that the program brings. */
export const avatarUrlOf = ({ owner, data }: ShownContacts, did: string): string =>
  data.display.peerAvatarUrl(did) ?? builtinAvatarUrl(owner, builtinAvatarIdFor(did))
