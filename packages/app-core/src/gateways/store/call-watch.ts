/** What happens to one call to a store or relay, in this order; the first three once an attempt. */
export type CallEvent =
  | { step: 'sent'; attempt: number }
  | { step: 'answered' }
  /** `status` tells that an answer had begun. */
  | { step: 'failed'; error: unknown; status: number | undefined; willRetry: boolean }
  | { step: 'read'; status: number; reply: unknown }
  | { step: 'ended' }

/** Follows one call, for those who look into its timing. */
export type CallWatch = (event: CallEvent) => void
