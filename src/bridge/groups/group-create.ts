/*
 * Describes the form that creates a group, with the requests it accepts and the snapshot it shows.
 * The scope settles the session and the kind, and commands then fill in a draft over two steps,
 * contacts and details. As "submit" carries no fields of its own, the draft has to be complete
 * before it is sent. Its outcome appears as progress in the snapshot.
 */
import { type AvatarDraft, isAvatarChoice, onAvatars } from '../contract/avatars.ts'
import type { ErrorCode } from '../contract/errors.ts'
import { onHandle } from '../contract/handle-requests.ts'
import type { LoadState } from '../contract/records.ts'
import {
  boolean,
  type Checked,
  id,
  oneOf,
  parser,
  record,
  text,
  variants,
} from '../contract/rules.ts'
import { isFormSession } from '../contract/sessions.ts'

/**
 * Unlike the scope of a chat it names no conversation, but it has to say which kind of group is
 * wanted.
 */
const isScope = record({ session: isFormSession, kind: oneOf('group', 'privacy') })

/**
 * "select-contact" gives the wanted state instead of toggling, so sending it twice asks for the
 * same thing.
 */
const isCommand = variants('action', {
  'search-contacts': { query: text(0, 4096) },
  'load-more-contacts': { cursor: id },
  'select-contact': { contactId: id, selected: boolean },
  next: {},
  back: {},
  'set-name': { name: text(0, 4096) },
  'set-avatar': { avatar: isAvatarChoice },
  submit: {},
})

const isRequest = variants('op', {
  open: { input: isScope },
  ...onHandle(isCommand),
  ...onAvatars,
})

export type GroupCreateScope = Checked<typeof isScope>
export type GroupCreateCommand = Checked<typeof isCommand>
export const parseGroupCreateRequest = parser(isRequest)

export interface GroupCreateSnapshot {
  /** The same for every attempt of one form, so that a retry makes no second group. */
  readonly groupId: string
  readonly draft: {
    /**
     * Comes with the scope, as no command changes it.
     */
    readonly kind: 'group' | 'privacy'
    readonly name: string
    readonly avatar: AvatarDraft
    readonly selectedContactIds: readonly string[]
  }
  readonly step: 'contacts' | 'details'
  readonly search: string
  /**
   * Loads apart from the draft, so the chosen ids can be there while this list is still loading.
   */
  readonly contacts: LoadState<readonly GroupPickerContact[]>
  readonly contactsCursor: string | null
  readonly progress: GroupCreateProgress
}

export interface GroupPickerContact {
  readonly id: string
  readonly name: string
  readonly subtitle?: string
  readonly did: string
  readonly username?: string
  readonly avatarUrl?: string
  readonly selectable: boolean
}

/** The request id is that of the "submit" that it is about. */
export type GroupCreateProgress =
  | { readonly status: 'idle' }
  | { readonly status: 'uploading-avatar' | 'creating'; readonly requestId: string }
  | { readonly status: 'created'; readonly requestId: string; readonly conversationId: string }
  | {
      /**
       * Tells which step failed, the upload of the avatar or the creation of the group.
       */
      readonly status: 'avatar-failed' | 'create-failed'
      readonly requestId: string
      readonly error: { readonly code: ErrorCode }
    }
