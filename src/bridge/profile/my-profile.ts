import { isChatTargetQuery, type TargetPage, type TargetQuery } from '../chat/index.ts'
import { type AvatarSelection, type AvatarsClient, onAvatars } from '../contract/avatars.ts'
import type { CardShareView } from '../contract/card-share.ts'
import type { ErrorCode } from '../contract/errors.ts'
import { onHandle } from '../contract/handle-requests.ts'
import type {
  BridgeResult,
  Capability,
  DesktopSession,
  LoadState,
  ProductQueryHandle,
} from '../contract/records.ts'
import { type Checked, id, ids, oneOf, parser, record, text, variants } from '../contract/rules.ts'
import { isFormSession } from '../contract/sessions.ts'

export interface MyProfileSnapshot {
  readonly profile: LoadState<MyProfileView>
  readonly editor: ProfileEditorState
  readonly share: CardShareView
  /** Something is on its way to the store, perhaps from an editor that was left. */
  readonly isSaving: boolean
  readonly notice?: {
    /** Only an editor that was left has its failures told here. */
    readonly kind:
      | 'did-copied'
      | 'username-copied'
      | 'nickname-saved'
      | 'username-saved'
      | 'avatar-saved'
      | 'card-shared'
      | 'nickname-failed'
      | 'username-failed'
      | 'username-taken'
      | 'avatar-failed'
    readonly requestId: string
  }
}

export interface MyProfileView {
  readonly did: string
  readonly shortDid: string
  readonly title: string
  readonly nickname?: string
  readonly username?: string
  readonly avatarUrl?: string
  readonly owner: ProfileOwner | null
  /** To be drawn as a code. */
  readonly cardQr: string
}

export type ProfileOwner =
  | { readonly kind: 'wallet'; readonly network: string | null; readonly address: string }
  | { readonly kind: 'google' | 'apple'; readonly email?: string }

type Saving =
  | { readonly phase: 'editing' }
  | {
      readonly phase: 'saving'
      /** The store was asked to write, so it can't be cancelled any more. */
      readonly isFinal: boolean
    }
type Failing = Saving | { readonly phase: 'failed'; readonly error: { readonly code: ErrorCode } }

export type ProfileEditorState =
  | { readonly status: 'closed' }
  | ({ readonly status: 'nickname'; readonly value: string } & Failing)
  | ({
      readonly status: 'username'
      readonly value: string
      readonly issue: null | 'characters' | 'too-short' | 'taken' | 'network'
    } & Saving)
  | ({ readonly status: 'avatar'; readonly selection: AvatarSelection | null } & Failing)

const isCommand = variants('action', {
  refresh: {},
  'begin-edit': { field: oneOf('nickname', 'username', 'avatar') },
  'set-nickname': { value: text(0, 4096) },
  'set-username': { value: text(0, 4096) },
  'set-avatar': { avatar: variants('kind', { builtin: { id }, local: { grant: id } }) },
  'submit-editor': {},
  'cancel-editor': {},
  'leave-editor': {},
  copy: { field: oneOf('did', 'username') },
  'begin-share-card': {},
  'submit-share-card': { targetIds: ids },
  'retry-share-card': { batchId: id },
  'close-share-card': {},
})

const isRequest = variants('op', {
  open: { input: record({ session: isFormSession }) },
  ...onHandle(isCommand),
  ...onAvatars,
  targets: { handle: id, input: isChatTargetQuery },
  saveCardQr: { handle: id },
})

export type MyProfileCommand = Checked<typeof isCommand>
export const parseMyProfileRequest = parser(isRequest)

export interface MyProfileHandle extends ProductQueryHandle<MyProfileSnapshot, MyProfileCommand> {
  readonly session: DesktopSession
  readonly avatars: AvatarsClient
  targets(input: TargetQuery): Promise<BridgeResult<TargetPage>>
  saveCardQr(): Promise<BridgeResult<{ readonly kind: 'cancelled' | 'saved' }>>
}

export interface ProfilesClient {
  readonly capability: Capability
  mine(input: { readonly session: DesktopSession }): Promise<BridgeResult<MyProfileHandle>>
}
