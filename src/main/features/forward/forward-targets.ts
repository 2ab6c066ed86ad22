/*
 * Lists the chats and contacts that messages can be forwarded to, a page at a time for the window
 * or all at once as a map by id. Each call reads the conversations or contacts anew, filters them
 * by the search term and cuts the page out of that fresh list. A cursor remembers only the last
 * target of its page, so it survives changes elsewhere in the list but fails once that target is
 * no longer in it. The saved cursors are the only state kept between calls.
 */
import { randomUUID } from 'node:crypto'
import type { AppCore } from '@quorl/app-core/api'
import { displayContactName } from '@quorl/app-core/domains/conversation'
import { didKey } from '@quorl/app-core/lib'
import type { ForwardTarget, TargetPage, TargetQuery } from '../../../bridge/chat/index.ts'
import type { ConversationEntry } from '../../../bridge/conversations/index.ts'
import type { AccountData } from '../../account/data/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { projectConversations } from '../conversations/index.ts'

const PAGE = 100
const MOST_CURSORS = 128

/** With whom a conversation may have to be begun. That is not for the page. */
export interface FoundTarget extends ForwardTarget {
  readonly peerDid?: string
}

interface TargetCursor extends Pick<TargetQuery, 'source' | 'query'> {
  /** The last target of the page before. */
  readonly after: string
}

const contactId = (did: string): string => `contact-${didKey(did)}`

/** Where the account can send messages to, as it is at each call. */
export function createForwardTargets(core: AppCore, data: AccountData) {
  const { messages } = core
  const cursors = new Map<string, TargetCursor>()

  // A group answers by its own send permission. A direct chat needs a known DID that isn't
  // blocked, so a conversation that can't be found is not selectable.
  function maySendTo({ id, groupId }: ConversationEntry): boolean {
    if (groupId) return data.groups.facts.sendPermission(groupId).allowed
    const did = messages.getConversation(id)?.did
    return Boolean(did) && !data.contacts.contacts.isBlocked(did ?? '')
  }

  function recent(term: string): FoundTarget[] {
    const { conversations } = projectConversations(core, data)
    if (conversations.status !== 'ready') throw new DesktopSessionError('ERR_MESSAGES_LOAD')
    return conversations.value
      .filter(({ name }) => name.toLowerCase().includes(term))
      .map((entry) => {
        const { id, name, kind, avatarUrl } = entry
        return { id, name, kind, avatarUrl, selectable: maySendTo(entry) }
      })
  }

  function contacts(term: string): FoundTarget[] {
    const { contacts } = data.contacts
    if (!contacts.contactsLoadedFor(data.accountDid)) throw new DesktopSessionError('ERR_BUSY')
    // Maps the key of each direct peer to the id of the chat with them. A contact found here is
    // listed under that chat's id, so both sources name the same target alike.
    const open = new Map(
      messages.snapshot().flatMap(({ id, did, groupId }) => (groupId ? [] : [[didKey(did), id]])),
    )
    return contacts.getContacts().flatMap((contact) => {
      const { did, state, remark, nickname, username } = contact
      const name = displayContactName(contact)
      const words = [remark, nickname, username, didKey(did), name]
      // Every string includes the empty term, so an empty search leaves out blocked contacts
      // alone.
      if (state === 'blocked' || !words.some((word) => word?.toLowerCase().includes(term)))
        return []
      const formerId = contactId(did)
      const opened = open.get(didKey(did))
      const ids = opened ? { id: opened, formerId } : { id: formerId }
      const avatarUrl = data.display.peerAvatarUrl(did)
      return { ...ids, name, kind: 'direct', avatarUrl, selectable: true, peerDid: did }
    })
  }

  function list({ source, query }: Pick<TargetQuery, 'source' | 'query'>): FoundTarget[] {
    const term = query.trim().toLowerCase()
    return source === 'recent' ? recent(term) : contacts(term)
  }

  function startOf({ source, query, cursor }: TargetQuery, all: readonly FoundTarget[]): number {
    if (cursor === null) return 0
    const saved = cursors.get(cursor)
    // The query is compared as it was typed, not trimmed: a cursor for "" is refused for " ",
    // though both find the same.
    const isSame = saved?.source === source && saved.query === query
    const at = isSame ? all.findIndex(({ id }) => id === saved.after) : -1
    if (at < 0) throw new DesktopSessionError('ERR_CURSOR_INVALID')
    return at + 1
  }

  function saveCursor(cursor: TargetCursor): string {
    // A Map keeps the order of insertion, so its first key is the oldest cursor. With 128 saved,
    // that one goes before another is added.
    const [oldest] = cursors.keys()
    if (cursors.size >= MOST_CURSORS && oldest !== undefined) cursors.delete(oldest)
    const name = randomUUID()
    cursors.set(name, cursor)
    return name
  }

  return {
    /** A cursor is good for its query alone, but more than once. */
    page(wanted: TargetQuery): TargetPage {
      const all = list(wanted)
      const start = startOf(wanted, all)
      const found = all.slice(start, start + PAGE)
      const last = found.at(-1)
      // Of 250 targets, a start of 100 gives 200 < 250 and so another cursor, while a start of 200
      // gives 300 and ends the paging.
      const hasMore = last !== undefined && start + PAGE < all.length
      const { source, query } = wanted
      return {
        items: found.map(({ peerDid, ...target }) => target),
        nextCursor: hasMore ? saveCursor({ source, query, after: last.id }) : null,
      }
    },

    /** All of them, also by the ids that contacts had before somebody began a conversation. */
    byId(): ReadonlyMap<string, FoundTarget> {
      const people = list({ source: 'contacts', query: '' })
      // Later pairs replace earlier ones with the same id. A recent chat therefore wins over its
      // contact and brings its own `selectable`, but no `peerDid`.
      return new Map([
        ...people.map((target) => [contactId(target.peerDid ?? ''), target] as const),
        ...people.map((target) => [target.id, target] as const),
        ...list({ source: 'recent', query: '' }).map((target) => [target.id, target] as const),
      ])
    },
  }
}
