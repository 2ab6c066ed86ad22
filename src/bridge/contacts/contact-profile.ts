/*
 * Defines what crosses the bridge for the profile of one person: the target that opens it, the
 * commands that it takes and the snapshots that come back. The target and command types are
 * derived from the rules that check requests, so the two cannot drift apart. A snapshot joins the
 * loaded profile with the state of its editor, and names by request id the command that a notice
 * or an opened chat belongs to.
 */
import type { ErrorCode } from '../contract/errors.ts'
import type { LoadState } from '../contract/records.ts'
import { boolean, type Checked, id, oneOf, record, text, variants } from '../contract/rules.ts'
import { isFormSession } from '../contract/sessions.ts'
import { parseContactRequest } from './contact-request.ts'
import type { ContactPresence } from './presence.ts'

/**
 * Each form takes exactly its own ids: a 'contact' target that also carries a messageId is
 * refused.
 */
const isTarget = variants('kind', {
  contact: { contactId: id },
  'lookup-result': { resultId: id },
  conversation: { conversationId: id },
  'group-member': { conversationId: id, memberKey: id },
  'message-author': { conversationId: id, messageId: id },
})

/**
 * text(0) takes a remark of any length, the empty one included; this rule tells only whether a
 * command has the right form.
 */
const isCommand = variants('action', {
  refresh: {},
  'open-chat': {},
  'begin-add': {},
  'begin-edit-remark': {},
  'set-remark': { remark: text(0) },
  'submit-editor': {},
  'cancel-editor': {},
  'request-remove': {},
  'confirm-remove': {},
  'set-muted': { value: boolean },
  copy: { field: oneOf('did', 'username') },
})

export type ContactProfileTarget = Checked<typeof isTarget>
export type ContactProfileCommand = Checked<typeof isCommand>
export const parseContactProfileRequest = parseContactRequest(
  record({ session: isFormSession, target: isTarget }),
  isCommand,
)

/** The longest remark, measured as identity fields are. */
export const CONTACT_REMARK_MAX_UNITS = 24

export interface ContactProfileSnapshot {
  readonly profile: LoadState<ContactProfile>
  readonly editor: ContactEditor
  /** The outcome of the last command that has one to tell. */
  readonly notice: {
    readonly kind: 'added' | 'remark-saved' | 'removed' | 'did-copied' | 'username-copied'
    readonly requestId: string
  } | null
  readonly opened: { readonly requestId: string; readonly conversationId: string } | null
}

export interface ContactProfile {
  readonly relation: 'contact' | 'stranger' | 'blocked'
  /** For contacts only. */
  readonly contactId?: string
  readonly title: string
  readonly nickname?: string
  readonly username?: string
  readonly remark?: string
  /** Without its prefix. */
  readonly did: string
  readonly avatarUrl?: string
  readonly presence: ContactPresence
  readonly muted: boolean
  readonly entries: ProfileEntries
}

/**
 * No key is optional, so an entry that is not to be shown must be given as 'hidden', not left out.
 */
export type ProfileEntries = {
  readonly [Entry in
    | 'message'
    | 'call'
    | 'mute'
    | 'search'
    | 'add'
    | 'editRemark'
    | 'remove'
    | 'block'
    | 'unblock']: ProfileEntryState
}

export type ProfileEntryState =
  | { readonly state: 'available' | 'hidden' }
  | { readonly state: 'unavailable'; readonly message: string }

/** The request id is that of the save that runs or failed. */
type Saving =
  | { readonly phase: 'input' }
  | { readonly phase: 'saving'; readonly requestId: string }
  | {
      readonly phase: 'failed'
      readonly requestId: string
      readonly error: { readonly code: ErrorCode }
    }

/**
 * Saving is joined to both open forms, so status and phase vary on their own: 'adding' with phase
 * 'failed' has the remark as well as the error. Narrow by status first, as 'closed' has no phase.
 */
export type ContactEditor =
  | { readonly status: 'closed' }
  | ({ readonly status: 'adding' | 'editing-remark'; readonly remark: string } & Saving)
  | ({ readonly status: 'confirming-remove' } & Saving)
