import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { PendingInboundItem } from '../dependencies.ts'
import { isAnyCallMessageType } from '../wire/index.ts'
import { isReceipt } from './parsed-message.ts'

/** After so many failures to show an opened message, a placeholder takes its place. */
const MERGE_MAX = 3
/** So long, a change waits for the text that it belongs to, which may come over a slow line. */
const CHANGE_WAITS_MS = 24 * 60 * 60 * 1000
/** Anybody can change texts that never come, and each pull tries all that wait. */
const MOST_LATE_CHANGES = 200
const OPK_GONE_TRIES = 3
const RETRY_BASE_MS = 15_000
const RETRY_MAX_MS = 10 * 60_000
/** As long as stores keep messages. */
const JOURNAL_TERMINAL_MS = 14 * 24 * 60 * 60 * 1000

/** Marks a message that nothing here will open. */
export const HOPELESS = 'hopeless'

const COUNTABLE: readonly (string | null | undefined)[] = ['crypto', 'no-session', 'opk-gone']
const { DELIVERED, READ, GROUP_READ, REACTION, EDIT, ACCOUNT_SYNC } = MSG_TYPE
const { GROUP_KEY_DIST, GROUP_KEY_REQ, PRIVACY_KEY_UPDATE } = MSG_TYPE
const UNSEEN: readonly number[] = [
  DELIVERED,
  READ,
  GROUP_READ,
  REACTION,
  EDIT,
  GROUP_KEY_DIST,
  GROUP_KEY_REQ,
  PRIVACY_KEY_UPDATE,
  ACCOUNT_SYNC,
]

/** Whether people see such a message as one of its own, and would miss it. */
export const wantsPlaceholder = (messageType: number): boolean =>
  !isAnyCallMessageType(messageType) && !UNSEEN.includes(messageType)

/** Whether the failure tells something about the session. */
export const isCountable = (reason: string | null | undefined): boolean =>
  COUNTABLE.includes(reason)

/** Whether the message was not even tried, for want of something that may be there the next time. */
export const isHeldUp = (reason: string | null | undefined): boolean =>
  reason === 'no-ik' || reason === 'storage'

/** One that comes twice never opens, and that says nothing about the session. */
export const isSpentReceipt = (
  message: Parameters<typeof isReceipt>[0],
  reason: string | null | undefined,
): boolean => isReceipt(message) && !isHeldUp(reason)

/** Those of a conversation's opened messages that will never be shown. */
export function unshowable(
  opened: readonly PendingInboundItem[],
  now: number,
): ReadonlySet<PendingInboundItem> {
  const failed = opened.filter(({ tries }) => tries >= MERGE_MAX)
  const late = failed.filter(
    ({ messageType, firstSeen }) =>
      (messageType === EDIT || messageType === REACTION) && now - firstSeen < CHANGE_WAITS_MS,
  )
  const waiting = new Set(late.slice(-MOST_LATE_CHANGES))
  return new Set(failed.filter((row) => !waiting.has(row)))
}

export const isHopeless = (
  { seq, tries }: Pick<PendingInboundItem, 'seq' | 'tries'>,
  reason: string,
  highWater: number,
): boolean =>
  isCountable(reason) && (seq <= highWater || (reason === 'opk-gone' && tries >= OPK_GONE_TRIES))

export function retryDue(
  { reason, tries, lastTry }: Pick<PendingInboundItem, 'reason' | 'tries' | 'lastTry'>,
  now: number,
): boolean {
  if (reason === HOPELESS) return false
  if (lastTry === null || tries <= 0 || !isCountable(reason)) return true
  // The clock may have been set back since.
  return Math.abs(now - lastTry) >= Math.min(RETRY_BASE_MS * 2 ** (tries - 1), RETRY_MAX_MS)
}

export const isTerminal = (
  { plaintext, firstSeen }: Pick<PendingInboundItem, 'plaintext' | 'firstSeen'>,
  now: number,
): boolean => plaintext === null && now - firstSeen >= JOURNAL_TERMINAL_MS
