import type { ErrorCode } from '../contract/errors.ts'
import type {
  BridgeResult,
  CommandReceipt,
  DesktopSession,
  LoadState,
  Query,
} from '../contract/records.ts'
import {
  type Checked,
  either,
  id,
  integer,
  nothing,
  oneOf,
  optional,
  parser,
  record,
  variants,
} from '../contract/rules.ts'
import {
  type ExternalLoginClient,
  isExternalLoginRequest,
  isPairLoginRequest,
  type PairLoginClient,
} from '../login/index.ts'

/** The accounts that this installation knows, and what is being done with them. */
export interface AccountsData {
  readonly identities: LoadState<readonly AccountRow[]>
  readonly dialog: AccountsDialog
  readonly notice?: AccountsNotice
}

/** What became of the last action, where it has failed. */
export interface AccountsNotice {
  readonly kind: 'switch-failed' | 'remove-failed' | 'sign-out-failed'
  readonly requestId: string
  readonly error: { readonly code: ErrorCode }
}

export interface AccountRow {
  readonly id: string
  readonly did: string
  readonly shortDid: string
  readonly current: boolean
  readonly title: string
  readonly username?: string
  readonly avatarUrl: string
}

export type AccountsDialog =
  | { readonly kind: 'none' }
  | {
      readonly kind: 'confirm-remove' | 'reauth-required' | 'device-removed'
      readonly identityId: string
    }
  | {
      readonly kind: 'pending-transfers'
      readonly action: 'switch' | 'sign-out'
      readonly identityId: string
    }
  | {
      readonly kind: 'working'
      readonly action: 'switch' | 'sign-out' | 'remove'
      readonly identityId: string
      readonly fallbackTitle?: string
    }

const isCommand = variants('action', {
  switch: { identityId: id },
  'request-remove': { identityId: id },
  'request-sign-out': {},
  refresh: {},
  confirm: {},
  cancel: {},
})

const signedIn = record({ account: id, generation: integer(0) })
const signedOut = record({ account: nothing, generation: integer(0) })

const isRequest = either(
  variants('area', {
    accounts: {
      session: signedIn,
      request: variants('operation', {
        getSnapshot: {},
        execute: { command: isCommand, requestId: id },
      }),
    },
    pair: { session: signedIn, request: isPairLoginRequest, target: optional(id) },
    external: { session: signedIn, request: isExternalLoginRequest, target: optional(id) },
  }),
  // Without an account, the page can only learn of this device's removal and confirm it.
  record({
    area: oneOf('accounts'),
    session: signedOut,
    request: variants('operation', {
      getSnapshot: {},
      execute: { command: record({ action: oneOf('confirm') }), requestId: id },
    }),
  }),
)

export type AccountsCommand = Checked<typeof isCommand>
export type AccountsRequest = Checked<typeof isRequest>
export const parseAccountsRequest = parser(isRequest)

/** An event names the request's session, area and target, so that each client hears its own. */
export interface AccountsEvent {
  readonly session: DesktopSession
  readonly area: AccountsRequest['area']
  readonly target?: string
  readonly change: unknown
}

/** Works for one session. A call that could not be carried rejects. */
export interface AccountsClient extends Query<AccountsData> {
  readonly capability: { readonly available: true }
  execute(input: {
    readonly requestId: string
    readonly command: AccountsCommand
  }): Promise<BridgeResult<CommandReceipt>>
  /** Signs in beside the current account, or again to the saved one that is the target. */
  readonly addIdentity: {
    readonly pairLogin: PairLoginClient
    readonly externalLogin: ExternalLoginClient
  }
}
