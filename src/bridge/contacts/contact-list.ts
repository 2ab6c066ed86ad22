import type { LoadState } from '../contract/records.ts'
import { type Checked, oneOf, record, text, variants } from '../contract/rules.ts'
import { isFormSession } from '../contract/sessions.ts'
import { parseContactRequest } from './contact-request.ts'
import type { ContactPresence } from './presence.ts'

const isCommand = variants('action', {
  search: { query: text(0, 4096) },
  'clear-search': {},
  'set-sort': { sort: oneOf('last-seen', 'name') },
  refresh: {},
})

export type ContactListCommand = Checked<typeof isCommand>
export const parseContactListRequest = parseContactRequest(
  record({ session: isFormSession }),
  isCommand,
)

export interface ContactListSnapshot {
  readonly sort: 'last-seen' | 'name'
  /** Empty when nothing is searched for. */
  readonly query: string
  readonly sections: LoadState<readonly ContactListSection[]>
  readonly total: number
}

export interface ContactListSection {
  /** The letter that its names begin with; null where the list has no letters. */
  readonly index: string | null
  readonly rows: readonly ContactListRow[]
}

export interface ContactListRow {
  readonly id: string
  readonly title: string
  /** Without its prefix. */
  readonly did: string
  readonly username?: string
  readonly avatarUrl: string
  /** What the search found, unless the title shows it. */
  readonly match?: { readonly field: 'username' | 'nickname' | 'did'; readonly value: string }
  readonly presence: ContactPresence
}
