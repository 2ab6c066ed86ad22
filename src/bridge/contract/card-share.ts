import type { ErrorCode } from './errors.ts'

/** How far a card is on its way into the chosen chats. */
export type CardShareView =
  | { readonly status: 'closed' | 'choosing' }
  | {
      readonly status: 'sending' | 'partial-failure'
      readonly batchId: string
      readonly items: readonly {
        readonly targetId: string
        readonly status: 'pending' | 'succeeded' | 'failed'
        readonly error?: { readonly code: ErrorCode }
      }[]
    }
