/*
 * Describes the form for a group's invite link, which covers its expiry, its renewal, saving the
 * QR code and forwarding it. Commands act on an opened handle and the snapshot shows the result,
 * while the search for forwarding targets is a request of its own. Changing the expiry and
 * regenerating take more than one command, so the snapshot has a state for each of them.
 */
import { isChatTargetQuery, isScope } from '../chat/index.ts'
import type { CardShareView } from '../contract/card-share.ts'
import type { ErrorCode } from '../contract/errors.ts'
import { onHandle } from '../contract/handle-requests.ts'
import type { LoadState } from '../contract/records.ts'
import { type Checked, id, integer, listOf, parser, variants, where } from '../contract/rules.ts'
import { GROUP_INVITE_MAX_DAYS } from './limits.ts'

/**
 * Days go from 1 up to and including GROUP_INVITE_MAX_DAYS, so 0 is refused. A link without an end
 * is a kind of its own, not a special number.
 */
const isExpiryChoice = variants('kind', {
  permanent: {},
  days: { days: where(integer(1), (days) => days <= GROUP_INVITE_MAX_DAYS) },
})

/**
 * Forwarding takes 1 to 1000 targets, while a retry names only the batch and no targets.
 */
const isCommand = variants('action', {
  refresh: {},
  'open-expiry': {},
  'set-expiry-draft': { expiry: isExpiryChoice },
  'save-expiry': {},
  'cancel-expiry': {},
  'request-regenerate': {},
  'confirm-regenerate': {},
  'cancel-regenerate': {},
  'save-qr': {},
  'begin-forward': {},
  'submit-forward': { targetIds: listOf(id, 1, 1000) },
  'retry-forward': { batchId: id },
  'close-forward': {},
})

const isRequest = variants('op', {
  open: { input: isScope },
  ...onHandle(isCommand),
  targets: { handle: id, input: isChatTargetQuery },
})

export type InviteExpiryChoice = Checked<typeof isExpiryChoice>
export type GroupInviteCommand = Checked<typeof isCommand>
export const parseGroupInviteRequest = parser(isRequest)

export interface GroupInviteSnapshot {
  readonly kind: 'group' | 'privacy'
  readonly role: 'owner' | 'member'
  readonly name: string
  readonly avatarUrl?: string
  /** Privacy groups don't tell. */
  readonly memberCount?: LoadState<number>
  readonly canManage: boolean
  readonly link: LoadState<InviteLinkView>
  readonly expiryEditor: InviteExpiryEditor
  readonly regenerate: { readonly status: 'idle' | 'confirming' | 'running' }
  /**
   * A cancelled save is a status of its own, so only a real failure comes with an error code.
   */
  readonly saveQr:
    | { readonly status: 'idle' | 'saving' | 'saved' | 'cancelled' }
    | { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }
  readonly forward: CardShareView
  /** What has to be added to the page's clock to get the server's. */
  readonly serverClockOffsetMs: number
}

/**
 * Has the moment of expiry next to the days, which a mere choice lacks.
 */
export type InviteExpiryView =
  | { readonly kind: 'permanent' }
  | { readonly kind: 'days'; readonly days: number; readonly expiresAt: number }

/**
 * Only an active link has a QR payload, so the status has to be checked before drawing one. An
 * expired link may even lack its expiry.
 */
export type InviteLinkView =
  | { readonly status: 'active'; readonly expiry: InviteExpiryView; readonly qrPayload: string }
  | { readonly status: 'expired'; readonly expiry?: InviteExpiryView }
  | { readonly status: 'not-on-this-device' }

export type InviteExpiryEditor =
  | { readonly status: 'closed' }
  | ({
      readonly current: InviteExpiryView
      /**
       * Either an expiry with its end or a bare choice such as { kind: 'days', days: 1 }, so
       * expiresAt can't be relied on here.
       */
      readonly draft: InviteExpiryView | InviteExpiryChoice
    } & (
      | { readonly status: 'editing' | 'saving' }
      | { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }
    ))
