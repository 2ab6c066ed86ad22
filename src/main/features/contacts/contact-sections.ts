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
import { type ListedContact, type Match, searchMatch } from './listed-contacts.ts'

type Presence = ReturnType<PeerPresenceView['presenceSnapshot']>

export function contactPresence(presence: Presence): ContactPresence {
  if (!presence?.visible || presence.coarse === 'unspecified') return { kind: 'unknown' }
  return { kind: 'seen', bucket: presence.coarse }
}

/** When somebody last wrote in the chat with each peer, by the DID's hex. */
export const lastWritten = (conversations: readonly Conversation[]): Map<string, number> =>
  new Map(
    conversations.flatMap(({ kind = 'direct', did, messages }) => {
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
  lastWritten(): ReadonlyMap<string, number>
}

interface Found extends ListedContact {
  readonly match?: Match
  readonly presence: Presence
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
  const found = contacts.flatMap((contact): Found[] => {
    const hit = searchMatch(contact, keyword)
    return hit ? [{ ...contact, ...hit, presence: ports.presence(contact.did) }] : []
  })
  if (found.length === 0) return []

  const rowOf = ({ id, title, key, did, contact, match, presence }: Found): ContactListRow => ({
    id,
    title,
    did: key,
    username: contact.username,
    avatarUrl: ports.avatarUrl(did),
    match,
    presence: contactPresence(presence),
  })
  if (ports.sort === 'last-seen') {
    const written = ports.lastWritten()
    const rows = sortByLastSeen(found, ({ key, title, presence }) => ({
      key,
      name: title,
      lastTs: written.get(key),
      presence,
    }))
    return [{ index: null, rows: rows.map(rowOf) }]
  }
  if (keyword !== '') return [{ index: null, rows: found.map(rowOf) }]
  const groups = Map.groupBy(found, ({ initial }) => initial)
  return [...groups].map(([index, contacts]) => ({ index, rows: contacts.map(rowOf) }))
}
