import { isScope } from '../chat/index.ts'
import type { ErrorCode } from '../contract/errors.ts'
import { onHandle } from '../contract/handle-requests.ts'
import type { Loaded, LoadState } from '../contract/records.ts'
import { type Checked, id, oneOf, parser, text, variants } from '../contract/rules.ts'
import type { GroupRole } from './group-info.ts'
import { GROUP_ANNOUNCEMENT_MAX_LENGTH } from './limits.ts'

const isCommand = variants('action', {
  refresh: {},
  'begin-edit': { target: oneOf('announcement', 'description') },
  'set-draft': { text: text(0, GROUP_ANNOUNCEMENT_MAX_LENGTH) },
  'save-edit': {},
  'cancel-edit': {},
  'dismiss-banner': { bannerId: id },
  'mark-read': { refreshRequestId: id, bannerId: id },
})

const isRequest = variants('op', { open: { input: isScope }, ...onHandle(isCommand) })

export type GroupNotesCommand = Checked<typeof isCommand>
export const parseGroupNotesRequest = parser(isRequest)

/** What the owner writes for all, and what the account notes for itself. */
export interface GroupNotesState {
  readonly kind: 'group' | 'privacy'
  readonly role: GroupRole
  /** Tells of an announcement that was not read on this device. */
  readonly banner:
    | { readonly visible: false }
    | { readonly visible: true; readonly bannerId: string }
  readonly announcement: LoadState<GroupAnnouncement | null>
  readonly description: Loaded<string>
  readonly editor: GroupNotesEditor
  /** Shows that the banner's text was read by that "refresh", and can be marked so. */
  readonly readReceipt?: { readonly refreshRequestId: string; readonly bannerId: string }
}

export interface GroupAnnouncement {
  readonly text: string
  readonly publishedAt: number
  readonly publisher:
    | { readonly kind: 'owner' }
    | { readonly kind: 'member'; readonly name: string; readonly avatarUrl?: string }
}

export type GroupNotesEditor =
  | { readonly status: 'closed' }
  | ({ readonly target: 'announcement' | 'description'; readonly draft: string } & (
      | { readonly status: 'editing' | 'saving' }
      | { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }
    ))
