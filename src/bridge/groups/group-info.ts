import { type AvatarDraft, isAvatarChoice, onAvatars } from '../contract/avatars.ts'
import type { ErrorCode } from '../contract/errors.ts'
import { onHandle } from '../contract/handle-requests.ts'
import type { LoadState } from '../contract/records.ts'
import { boolean, type Checked, id, parser, record, text, variants } from '../contract/rules.ts'
import { isFormSession } from '../contract/sessions.ts'

const isScope = record({ session: isFormSession, conversationId: id })

const isCommand = variants('action', {
  refresh: {},
  'set-muted': { value: boolean },
  'begin-edit': {},
  'cancel-edit': {},
  'leave-edit': {},
  'save-edit': {},
  'set-name': { name: text(0, 4096) },
  'set-avatar': { avatar: isAvatarChoice },
  'set-confirm-join': { value: boolean },
})

const isRequest = variants('op', {
  open: { input: isScope },
  ...onHandle(isCommand),
  ...onAvatars,
})

export type GroupInfoScope = Checked<typeof isScope>
export type GroupInfoCommand = Checked<typeof isCommand>
export const parseGroupInfoRequest = parser(isRequest)

export interface GroupInfoSnapshot {
  readonly profile: LoadState<GroupInfoProfile>
  readonly editor: GroupInfoEditor
  /** Something is on its way to the store, perhaps from an editor that was left. */
  readonly isSaving: boolean
  /** What could not be saved although no editor is there to say so. Later snapshots repeat it. */
  readonly notice?: { readonly requestId: string; readonly failures: GroupInfoFailures }
}

export type GroupInfoFailures = readonly {
  readonly field: GroupInfoField
  readonly error: { readonly code: ErrorCode }
}[]

export type GroupRole = 'owner' | 'member' | 'former-member'

export interface GroupInfoProfile {
  readonly kind: 'group' | 'privacy'
  readonly conversationId: string
  readonly name: string
  readonly avatarUrl?: string
  readonly role: GroupRole
  readonly memberCount: LoadState<number>
  readonly muted: boolean
  readonly entries: GroupEntries
  /** The account's own note. */
  readonly description?: string
  readonly announcement?: string
  readonly settings: GroupSettings
}

export type GroupSettings =
  | { readonly kind: 'privacy' }
  | {
      readonly kind: 'group'
      /** Missing until it is verified. */
      readonly confirmJoin: boolean | undefined
      readonly muteAll: boolean
    }

export type GroupEntries = {
  readonly [Entry in
    | 'edit'
    | 'members'
    | 'addMembers'
    | 'invite'
    | 'joinRequests'
    | 'moderation'
    | 'announcement'
    | 'description'
    | 'media'
    | 'leave'
    | 'dissolve'
    | 'search'
    | 'call']: GroupEntry
}

export type GroupEntry =
  | { readonly state: 'available' | 'hidden' }
  | { readonly state: 'deferred'; readonly batch: 'C-06' | 'C-07' }

export type GroupInfoField = 'name' | 'confirmJoin' | 'avatar'

/** The name is as it was typed. No avatar means that the group keeps its own. */
export type GroupInfoDraft = { readonly name: string; readonly avatar: AvatarDraft | null } & (
  | { readonly kind: 'privacy' }
  | { readonly kind: 'group'; readonly confirmJoin: boolean | undefined }
)

export type GroupInfoEditor =
  | { readonly status: 'closed' }
  | ({
      readonly draft: GroupInfoDraft
      /** What differs from the group, in the order of the changes. */
      readonly pendingFields: readonly GroupInfoField[]
      readonly failures: GroupInfoFailures
    } & (
      | { readonly status: 'editing' }
      | { readonly status: 'uploading-avatar' | 'failed'; readonly requestId: string }
      | {
          readonly status: 'saving'
          readonly requestId: string
          /** The store was asked to write, so it can't be cancelled any more. */
          readonly isFinal: boolean
        }
    ))
