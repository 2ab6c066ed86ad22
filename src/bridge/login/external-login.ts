import type { ErrorCode } from '../contract/errors.ts'
import type { BridgeResult, Capability, Query } from '../contract/records.ts'
import { oneOf, parser, text, variants } from '../contract/rules.ts'

const CHANNELS = ['google', 'apple', 'wallet'] as const
export type LoginChannel = (typeof CHANNELS)[number]

type Attempt<Phase, Channel = LoginChannel> = {
  readonly phase: Phase
  readonly attemptId: string
  readonly channel: Channel
}
type Until = { readonly expiresAt: number }

/** Where signing in through the browser or a wallet stands. */
export type ExternalLoginState =
  | { readonly phase: 'idle' }
  | (Attempt<'awaiting-browser', 'google' | 'apple'> & Until)
  | (Attempt<'wallet-connecting' | 'wallet-signing', 'wallet'> & Until)
  | (Attempt<'wallet-qr', 'wallet'> & Until & { readonly uri: string })
  | Attempt<'restoring' | 'no-identity'>
  | (Attempt<'password'> & { readonly prompt: PasswordPrompt })
  | (Attempt<'completed'> & { readonly outcome: string })
  | (Attempt<'failed'> & { readonly reason: LoginFailure; readonly error?: { code: ErrorCode } })

export type PasswordPrompt =
  | { readonly status: 'input'; readonly notice?: 'signature-timeout' | 'signature-rejected' }
  | { readonly status: 'wrong-password' | 'verifying' | 'authorization-expired' }
  | ({ readonly status: 'awaiting-wallet-signature' } & Until)
  | { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }

export type LoginFailure =
  | 'authorization-timeout'
  | 'authorization-failed'
  | 'connect-timeout'
  | 'signature-rejected'
  | 'signature-timeout'
  | 'restore-failed'

const attemptId = text(1, 64)

export const isExternalLoginRequest = variants('operation', {
  getSnapshot: {},
  start: { channel: oneOf(...CHANNELS) },
  submitPassword: { attemptId, password: text(1) },
  cancel: { attemptId },
  retry: { attemptId },
  reopenBrowser: { attemptId },
  reauthorize: { attemptId },
})

export const parseExternalLoginRequest = parser(isExternalLoginRequest)

type Started = Promise<BridgeResult<{ readonly attemptId: string }>>

/** A call that could not be carried rejects. */
export interface ExternalLoginClient extends Query<ExternalLoginState> {
  readonly channels: Readonly<Record<LoginChannel, Capability>>
  start(input: { readonly channel: LoginChannel }): Started
  retry(attemptId: string): Started
  reauthorize(attemptId: string): Started
  reopenBrowser(attemptId: string): Started
  submitPassword(input: {
    readonly attemptId: string
    readonly password: string
  }): Promise<BridgeResult>
  cancel(attemptId: string): Promise<BridgeResult>
}
