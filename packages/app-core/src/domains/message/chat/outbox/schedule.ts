const STEPS_MS = [1_000, 4_000, 15_000, 60_000, 300_000]
export const OUTBOX_TICK_MS = 10_000
export const KEY_WAIT_POLL_MS = 10_000
export const KEY_WAIT_CAP_MS = 30 * 60_000

/**
 * Twice what any text waits, as the corrected clock may step back a little: a time further ahead comes
 * from one that was wrong.
 */
export const LONGEST_WAIT_MS = 2 * Math.max(...STEPS_MS)

/** How long a text waits after so many failures; undefined when it is given up. */
export const backoffMs = (retry: number): number | undefined => STEPS_MS[retry]

/** Trying again would change nothing. */
export const isPermanent = (reason: string): boolean =>
  /DID_REVOKED|ERR_CALL_NOT_ALLOWED/i.test(reason)

/** A service could not answer, or what it has to tell before anything leaves is not there yet. */
export const isOutage = (reason: string): boolean =>
  /^ERR_(NETWORK|SERVER|TIMEOUT|SEND_HANDLER_MISSING)\b/.test(reason)

export const isAwaitingGroupKey = (reason: string): boolean =>
  /^ERR_GROUP_KEY_MISSING\b/.test(reason)
