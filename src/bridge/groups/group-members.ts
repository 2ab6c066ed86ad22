import type { ContactPresence } from '../contacts/index.ts'
import type { ErrorCode } from '../contract/errors.ts'
import { isPageQuery, onHandle } from '../contract/handle-requests.ts'
import type { LoadState } from '../contract/records.ts'
import {
  type Checked,
  id,
  listOf,
  oneOf,
  optional,
  parser,
  record,
  text,
  variants,
} from '../contract/rules.ts'
import { isChatSession } from '../contract/sessions.ts'
import type { GroupPickerContact } from './group-create.ts'

const isScope = record({
  session: isChatSession,
  conversationId: id,
  /** The join requests in place of the roster. */
  view: optional(oneOf('requests')),
})

const keys = listOf(id, 1, 1000)

const isCommand = variants('action', {
  refresh: {},
  'set-query': { query: text(0, 4096) },
  'add-members': { contactIds: keys },
  'request-remove': { memberKey: id },
  'request-remove-author': { senderKey: id },
  'confirm-remove': {},
  'cancel-remove': {},
  'mute-members': {
    duration: oneOf('15m', '1h', '12h', '1d', '7d', 'permanent'),
    memberKeys: keys,
  },
  unmute: { memberKey: id },
  'request-mute-all': {},
  'confirm-mute-all': {},
  'cancel-mute-all': {},
  'unmute-all': {},
  /** These name a join request, not the request of a command. */
  approve: { requestId: id },
  reject: { requestId: id },
  'approve-all': {},
  'reject-all': {},
  'request-exit': {},
  'confirm-exit': {},
  'cancel-exit': {},
})

const isRequest = variants('op', {
  open: { input: isScope },
  ...onHandle(isCommand),
  addCandidates: { handle: id, input: isPageQuery },
  muteCandidates: { handle: id, input: isPageQuery },
})

export type GroupMembersScope = Checked<typeof isScope>
export type GroupMembersCommand = Checked<typeof isCommand>
export const parseGroupMembersRequest = parser(isRequest)

type Failed = { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }

/** What the view does not have is null. */
export interface GroupMembersSnapshot {
  readonly kind: 'group' | 'privacy'
  readonly role: 'owner' | 'member'
  readonly query: string
  readonly roster: LoadState<{
    readonly items: readonly RosterRow[]
    readonly total: number
  }> | null
  readonly removal: GroupRemoval
  readonly requests: LoadState<readonly JoinRequestRow[]> | null
  /** By the id of the join request. */
  readonly requestOperations: Readonly<Record<string, { readonly status: 'pending' } | Failed>>
  readonly batch: GroupRequestBatch
  readonly moderation: GroupModeration | null
  readonly exit: GroupExit
  /** By the request id of the command. */
  readonly operations: Readonly<Record<string, GroupMembersOperation>>
}

export interface RosterRow {
  readonly key: string
  readonly role: 'owner' | 'member'
  readonly self: boolean
  readonly name: string
  readonly avatarUrl: string
  /** The end is by the server's clock, in milliseconds. */
  readonly mute?: { readonly permanent: true } | { readonly until: number }
  /** For those who can be muted. */
  readonly presence?: ContactPresence
}

export interface JoinRequestRow {
  readonly id: string
  /** In milliseconds; 0 when nobody knows. */
  readonly appliedAt: number
  readonly name: string
  readonly avatarUrl: string
  readonly message?: string
}

/** Its id is good for "add-members" of the same handle only. */
export type ContactCandidate = GroupPickerContact

interface RemovalTarget {
  readonly key: string
  readonly label: string
}

export type GroupRemoval =
  | { readonly status: 'closed' }
  | { readonly status: 'confirming' | 'removing'; readonly target: RemovalTarget }
  | (Failed & { readonly target: RemovalTarget })

export type GroupRequestBatch =
  | { readonly status: 'idle' }
  | {
      readonly status: 'running'
      readonly action: 'approve' | 'reject'
      readonly total: number
      readonly done: number
    }
  | {
      readonly status: 'finished'
      readonly action: 'approve' | 'reject'
      readonly succeeded: number
      readonly failed: readonly {
        readonly id: string
        readonly error: { readonly code: ErrorCode }
      }[]
    }

export interface GroupModeration {
  readonly muteAll: boolean
  readonly confirmingMuteAll: boolean
  readonly status:
    | { readonly kind: 'all' | 'off' }
    | { readonly kind: 'members'; readonly count: number }
  readonly muted: LoadState<readonly RosterRow[]>
}

/** An owner dissolves the group, everybody else leaves it. */
export type GroupExit = { readonly kind: 'leave' | 'dissolve' } & (
  | { readonly status: 'idle' | 'confirming' | 'running' | 'done' }
  | Failed
)

export type GroupMembersOperation =
  | { readonly status: 'pending' | 'succeeded' }
  | (Failed & {
      /** Who came in although the others did not. */
      readonly addedContactIds?: readonly string[]
    })
