/*
 * Computes new contact lists from the present one and what a store or an import says, without
 * storing anything itself. Rows and contacts are matched by didKey, merged one by one, and the
 * outcome is compared with the old list to find what has to be written or dropped. That comparison
 * goes by object identity, so code here hands back the old object where nothing changed.
 */
import { didKey } from '../../../lib/index.ts'
import {
  type Contact,
  contactIndex,
  isSameContact,
  type RemoteContact,
  withCard,
} from './contact.ts'

/** Contacts in their new order. Those that did not change are the same objects as before. */
export interface Merged {
  readonly contacts: readonly Contact[]
  /**
   * New or changed contacts. A changed one appears here but not among the dropped.
   */
  readonly written: readonly Contact[]
  readonly dropped: readonly Contact[]
}

/** The later remark counts; one that was taken away later too. */
function mergeRemoteContact(
  contact: Contact | undefined,
  remote: RemoteContact,
  now: number,
): Contact {
  const { did, state } = remote
  const base: Contact = contact ?? { did, state, addedAt: now }
  // Equal times keep the local remark. With 5 here and 6 there, the remote side wins even without
  // a remark, and its time is kept so that an older remark cannot come back.
  const isLater = !contact || (remote.remarkAt ?? 0) > (contact.remarkAt ?? 0)
  const { remark, remarkAt } = isLater ? remote : base
  return { ...withCard(base, remote), state, remark: remark || undefined, remarkAt }
}

function changesBetween(before: readonly Contact[], contacts: readonly Contact[]): Merged {
  const known = new Set(before)
  const kept = contactIndex(contacts)
  return {
    contacts,
    written: contacts.filter((contact) => !known.has(contact)),
    dropped: before.filter(({ did }) => !kept.has(didKey(did))),
  }
}

/**
 * The prevState decides what unblocking does later: reconcileBlocks turns a single back into a
 * contact and removes a stranger.
 */
export const blockedFrom = (contact: Contact, prevState: 'single' | 'stranger'): Contact => ({
  ...contact,
  state: 'blocked',
  prevState,
})

export const unblocked = (contact: Contact): Contact => ({
  ...contact,
  state: 'single',
  prevState: undefined,
})

export const blockedStranger = (did: string, addedAt: number): Contact => ({
  did,
  state: 'blocked',
  prevState: 'stranger',
  addedAt,
})

/** What is imported comes last. */
export function importRemote(
  before: readonly Contact[],
  rows: readonly RemoteContact[],
  now: number,
): Merged {
  const contacts = contactIndex(before)
  for (const row of rows) {
    const hex = didKey(row.did)
    const merged = mergeRemoteContact(contacts.get(hex), row, now)
    // Setting a key that a Map already has keeps its old place, so it is deleted first to move to
    // the end.
    contacts.delete(hex)
    contacts.set(hex, merged)
  }
  return changesBetween(before, [...contacts.values()])
}

/** After this the store's contacts and blocks are all there are. Only the block list blocks. */
export function reconcileSocial(
  before: readonly Contact[],
  rows: readonly RemoteContact[],
  blockedDids: readonly string[],
  now: number,
): Merged {
  const known = contactIndex(before)
  const blocked = new Set(blockedDids.map(didKey))
  // Where two rows share a DID, the later one counts.
  const related = new Map(rows.map((row) => [didKey(row.did), row]))
  const contacts: Contact[] = []
  function take(hex: string, contact: Contact): void {
    // Merging makes a new object, so an equal earlier one is put back to keep it out of written.
    const earlier = known.get(hex)
    contacts.push(earlier && isSameContact(earlier, contact) ? earlier : contact)
  }

  for (const [hex, row] of related) {
    const merged = mergeRemoteContact(known.get(hex), row, now)
    // Both branches replace the state that the row brought.
    take(hex, blocked.has(hex) ? blockedFrom(merged, 'single') : unblocked(merged))
  }
  for (const hex of blocked) {
    if (related.has(hex)) continue
    // A known contact without a row keeps its details but is now blocked as a stranger, so
    // unblocking removes it.
    const contact = known.get(hex) ?? blockedStranger(`did:vq:${hex}`, now)
    take(hex, blockedFrom(contact, 'stranger'))
  }
  return changesBetween(before, contacts)
}

/** Takes over who is blocked, and nothing else. */
export function reconcileBlocks(
  before: readonly Contact[],
  blockedDids: readonly string[],
  now: number,
): Merged {
  // Each contact found takes its DID out of this set, and what is left at the end are strangers to
  // add.
  const unknown = new Set(blockedDids.map(didKey))
  const contacts = before.flatMap((contact) => {
    const isListed = unknown.delete(didKey(contact.did))
    if (isListed) return contact.state === 'blocked' ? contact : blockedFrom(contact, 'single')
    if (contact.state !== 'blocked') return contact
    // The empty array makes flatMap leave the contact out.
    return contact.prevState === 'single' ? unblocked(contact) : []
  })
  const strangers = [...unknown].map((hex) => blockedStranger(`did:vq:${hex}`, now))
  return changesBetween(before, [...contacts, ...strangers])
}
