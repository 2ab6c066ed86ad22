/*
 * Turns the listed contacts into the sections that the page shows. `contactSections` filters by
 * the search, makes a row of each hit, and then orders or groups the rows. Last-seen order and
 * searches give one section without a letter; otherwise there is one for each initial. What it
 * needs from outside comes through `SectionsPorts`.
 */
import { sortByLastSeen } from '@quorl/app-core/domains/conversation'
import type { Conversation } from '@quorl/app-core/domains/message'
import { didKey } from '@quorl/app-core/lib'
import type {
  ContactListRow,
  ContactListSection,
  ContactListSnapshot,
  ContactPresence,
} from '../../../bridge/contacts/index.ts'
import type { PeerPresenceView } from '../../account/data/index.ts'
import { type ListedContact, searchMatch } from './listed-contacts.ts'

type Presence = ReturnType<PeerPresenceView['presenceSnapshot']>

export function contactPresence(presence: Presence): ContactPresence {
  // Somebody who hides their presence and somebody of whom nothing is known look the same to the
  // page.
  if (!presence?.visible || presence.coarse === 'unspecified') return { kind: 'unknown' }
  return { kind: 'seen', bucket: presence.coarse }
}

/** When somebody last wrote in the chat with each peer, by the DID's hex. */
export const lastWritten = (conversations: readonly Conversation[]): Map<string, number> =>
  new Map(
    conversations.flatMap(({ kind = 'direct', did, messages }) => {
      // A conversation without a kind counts as direct. Groups and chats without messages give no
      // entry, so such a peer has no time at all, rather than a time of zero.
      const last = kind === 'direct' && messages.at(-1)
      return last ? [[didKey(did), last.ts]] : []
    }),
  )

export interface SectionsPorts {
  readonly sort: ContactListSnapshot['sort']
  /** As it was typed. */
  readonly query: string
  avatarUrl(did: string): string
  presence(did: string): Presence
  /**
   * A function, since the conversations need going through only for the last-seen order.
   */
  lastWritten(): ReadonlyMap<string, number>
}

export const keywordOf = (query: string): string => query.trim().toLowerCase()

/**
 * Those that the search finds, with letters only where nothing is searched for. The contacts come by
 * name.
 */
export function contactSections(
  contacts: readonly ListedContact[],
  ports: SectionsPorts,
): ContactListSection[] {
  const keyword = keywordOf(ports.query)
  const found = contacts.flatMap((listed) => {
    const hit = searchMatch(listed, keyword)
    if (!hit) return []
    const { id, title, initial, did, key, contact } = listed
    const presence = ports.presence(did)
    const row: ContactListRow = {
      id,
      title,
      did: key,
      username: contact.username,
      avatarUrl: ports.avatarUrl(did),
      match: hit.match,
      presence: contactPresence(presence),
    }
    // The presence goes along as it came, because the sorting takes that form and not the page's.
    return [{ row, initial, presence }]
  })
  const rowsOf = (some: typeof found) => some.map(({ row }) => row)
  if (found.length === 0) return []

  if (ports.sort === 'last-seen') {
    // The map is keyed by `didKey`, so `row.did` has to be in that form for a time to be found.
    const written = ports.lastWritten()
    const sorted = sortByLastSeen(found, ({ row, presence }) => ({
      key: row.did,
      name: row.title,
      lastTs: written.get(row.did),
      presence,
    }))
    return [{ index: null, rows: rowsOf(sorted) }]
  }
  if (keyword !== '') return [{ index: null, rows: rowsOf(found) }]
  // The groups stand in the order in which their initials first appear, so the letters are in
  // order only because the contacts come by name.
  const groups = Map.groupBy(found, ({ initial }) => initial)
  return [...groups].map(([index, some]) => ({ index, rows: rowsOf(some) }))
}
