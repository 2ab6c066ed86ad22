import type { ErrorCode } from '../contract/errors.ts'
import type { BridgeResult, Capability, Query } from '../contract/records.ts'
import { parser, text, variants } from '../contract/rules.ts'

/** Where signing in by phone stands. */
export type PairLoginState =
  | { readonly phase: 'idle' }
  | { readonly phase: 'creating' | 'authenticated' | 'expired'; readonly attemptId: string }
  | {
      readonly phase: 'waiting-scan'
      readonly attemptId: string
      /** To be drawn as a code; it means nothing to the page. */
      readonly qr: string
      readonly expiresAt: number
    }
  | {
      readonly phase: 'failed'
      readonly attemptId: string
      readonly error: { readonly code: ErrorCode }
    }

const attemptId = text(1, 64)

export const isPairLoginRequest = variants('operation', {
  getSnapshot: {},
  subscribe: {},
  unsubscribe: {},
  start: {},
  refresh: { attemptId },
  cancel: { attemptId },
})

export const parsePairLoginRequest = parser(isPairLoginRequest)

export interface PairLoginClient extends Query<PairLoginState> {
  readonly capability: Capability
  start(): Promise<BridgeResult<{ readonly attemptId: string }>>
  /** A new code in place of the current attempt's. */
  refresh(attemptId: string): Promise<BridgeResult<{ readonly attemptId: string }>>
  cancel(attemptId: string): Promise<BridgeResult>
}
