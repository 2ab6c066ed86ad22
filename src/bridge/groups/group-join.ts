/*
 * Describes how an account joins a group from an invite card. The scope names the card, commands
 * set a message and then join or apply, and the state says which phase this has reached. The
 * preview's mode tells whether joining is direct or up to the owner.
 */
import type { ErrorCode } from '../contract/errors.ts'
import { onHandle } from '../contract/handle-requests.ts'
import type { Loaded } from '../contract/records.ts'
import { type Checked, id, oneOf, parser, record, text, variants } from '../contract/rules.ts'
import { isChatSession } from '../contract/sessions.ts'
import { GROUP_JOIN_MESSAGE_MAX_LENGTH } from './limits.ts'

const isScope = record({
  session: isChatSession,
  source: record({ kind: oneOf('invite-card'), conversationId: id, messageId: id }),
})

/**
 * Neither "join" nor "apply" carries the message, so it has to be set before. It may be empty.
 */
const isCommand = variants('action', {
  'set-message': { message: text(0, GROUP_JOIN_MESSAGE_MAX_LENGTH) },
  join: {},
  apply: {},
  retry: {},
})

const isRequest = variants('op', { open: { input: isScope }, ...onHandle(isCommand) })

export type GroupJoinScope = Checked<typeof isScope>
export type GroupJoinCommand = Checked<typeof isCommand>
export const parseGroupJoinRequest = parser(isRequest)

export interface GroupJoinPreview {
  readonly kind: 'group' | 'privacy'
  readonly name: string
  /** As the card says. Privacy groups don't tell. */
  readonly memberCount?: Loaded<number>
  readonly avatarUrl?: string
  /** Whether one joins at once, or asks the owner. */
  readonly mode: 'direct' | 'apply'
}

/**
 * Each phase has just the fields that belong to it: the message exists only in the preview, and
 * the request id only while submitting. A full group may come without a preview, so look before
 * using it.
 */
export type GroupJoinState =
  | { readonly phase: 'loading' | 'invalid' }
  | { readonly phase: 'preview'; readonly preview: GroupJoinPreview; readonly message: string }
  | {
      readonly phase: 'submitting'
      readonly preview: GroupJoinPreview
      readonly requestId: string
    }
  | { readonly phase: 'submitted'; readonly preview: GroupJoinPreview }
  | { readonly phase: 'full'; readonly preview?: GroupJoinPreview }
  | {
      /**
       * Serves a group that was just joined as well as one that was there already, and the reason
       * tells them apart.
       */
      readonly phase: 'open-conversation'
      readonly conversationId: string
      readonly reason: 'joined' | 'existing'
    }
  | {
      readonly phase: 'failed'
      readonly error: { readonly code: ErrorCode }
      /** Missing when the card itself could not be read. */
      readonly preview?: GroupJoinPreview
    }
