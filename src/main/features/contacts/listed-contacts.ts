import { type Contact, displayContactName } from '@quorl/app-core/domains/conversation'
import { canonicalDid, didKey, isValidDid } from '@quorl/app-core/lib'
import { nameInitial } from '@quorl/ui-shared/formatters'
import type { ContactListRow } from '../../../bridge/contacts/index.ts'
import { compareNames } from './initials.ts'
import { desktopContactId } from './person.ts'

/** A contact as lists need it. */
export interface ListedContact {
  readonly contact: Contact
  readonly id: string
  /** Canonical. */
  readonly did: string
  /** Without its prefix. */
  readonly key: string
  readonly title: string
  readonly initial: string
}

/** The people in the list of one account. What is worked out for a record is kept as long as that. */
export function createContactLister(owner: string) {
  const known = new WeakMap<Contact, ListedContact>()

  function listed(contact: Contact): ListedContact {
    const before = known.get(contact)
    if (before) return before
    const did = canonicalDid(contact.did)
    const title = displayContactName(contact)
    const next = {
      contact,
      id: desktopContactId(owner, did),
      did,
      key: didKey(did),
      title,
      initial: nameInitial(title),
    }
    known.set(contact, next)
    return next
  }

  /** By name. Neither blocked people nor the account itself, and nobody twice. */
  return function listedContacts(all: readonly Contact[]): ListedContact[] {
    const valid = all.filter(({ did }) => isValidDid(did))
    const blocked = valid.filter(({ state }) => state === 'blocked')
    const seen = new Set([owner, ...blocked.map(({ did }) => did)].map(didKey))
    const once = valid.map(listed).filter(({ key }) => !seen.has(key) && seen.add(key))
    return once.sort(compareNames)
  }
}

type Match = ContactListRow['match']

/** What to show of why a contact is found, if anything; null for one that is not. */
export function searchMatch(
  { contact, key, title }: ListedContact,
  keyword: string,
): { readonly match?: Match } | null {
  if (keyword === '') return {}
  const hits = (value: string | undefined): value is string =>
    value?.toLowerCase().includes(keyword) === true
  const { remark, username, nickname } = contact
  const fields = { username, nickname, did: key }
  const found = Object.entries(fields).flatMap(([field, value]) =>
    hits(value) ? [{ field, value } as NonNullable<Match>] : [],
  )
  if (found.length === 0 && !hits(remark)) return null
  return { match: found.find(({ value }) => title !== value && title !== `@${value}`) }
}
