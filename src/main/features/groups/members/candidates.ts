/*
 * Answers the two searches an owner makes before changing a group: contacts to add, and plain
 * members to mute. Both trim and lowercase the query, filter in memory and cut a page, and the
 * rows leave with tokens in place of their ids. Ownership is checked before the wait for contacts
 * or presence and again after it, since it may be lost meanwhile.
 */
import { canonicalDid } from '@quorl/app-core/lib'
import type {
  CandidateQuery,
  ContactCandidate,
  RosterRow,
} from '../../../../bridge/groups/index.ts'
import type { Page } from '../../../../bridge/index.ts'
import { pageOf } from '../../../ipc/index.ts'
import type { MemberRow } from './members-data.ts'
import type { MembersFlow } from './members-form.ts'

const PAGE_ROWS = 30

/** Whom the owner can add or mute, a page at a time. */
export function createCandidates(flow: MembersFlow) {
  const { data, tokens, members, checkOwner } = flow

  const pageBy = <T>(
    rows: readonly T[],
    source: 'contacts' | 'mute',
    { cursor }: CandidateQuery,
    wanted: string,
    idOf: (row: T) => string,
  ) =>
    pageOf(rows, {
      cursor,
      size: PAGE_ROWS,
      // The list and the search text go into the token with the row's id, so that a cursor belongs
      // to one search in one list.
      cursorAfter: (row) => tokens('cursor', source, wanted, idOf(row)),
    })

  return {
    async toAdd(input: CandidateQuery): Promise<Page<ContactCandidate>> {
      const wanted = input.query.trim().toLowerCase()
      checkOwner()
      const contacts = await data.contacts()
      checkOwner()
      const inGroup = new Set(data.read().rows.map(({ key }) => key))
      // An empty query matches each contact that has some text, as any string includes "". Absent
      // fields count as no match.
      const found = contacts.filter(({ name, subtitle, did, username }) =>
        [name, subtitle, did, username].some((text) => text?.toLowerCase().includes(wanted)),
      )
      const { items, nextCursor } = pageBy(found, 'contacts', input, wanted, ({ id }) => id)
      return {
        items: items.map((contact) => ({
          ...contact,
          id: tokens('contact', contact.id),
          selectable: contact.selectable && !inGroup.has(canonicalDid(contact.did)),
        })),
        nextCursor,
      }
    },

    /** A page may have fewer rows than it could: some may be muted while it is made. */
    async toMute(input: CandidateQuery): Promise<Page<RosterRow>> {
      const wanted = input.query.trim().toLowerCase()
      const candidates = (): readonly MemberRow[] =>
        data
          .read()
          .rows.filter(
            ({ self, role, mute, name }) =>
              !self && role === 'member' && !mute && name.toLowerCase().includes(wanted),
          )

      checkOwner()
      const page = pageBy(candidates(), 'mute', input, wanted, ({ key }) => key)
      const rows = await data.muteCandidatePresence(page.items)
      checkOwner()
      // Read anew, because the wait for presence leaves time for a mute, a new role or a
      // departure. The cursor stays that of the first cut.
      const still = new Set(candidates().map(({ key }) => key))
      return {
        items: rows
          .filter(({ key }) => still.has(key))
          .map((row) => ({ ...row, key: members.tokenOf(row.key) })),
        nextCursor: page.nextCursor,
      }
    },
  }
}
