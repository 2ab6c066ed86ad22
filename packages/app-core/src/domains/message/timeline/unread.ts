import { asRecord } from '../../../lib/index.ts'
import type { ChatMessage } from './message.ts'

const SETTLED_CALLS: readonly unknown[] = ['answered', 'answered_elsewhere', 'rejected']

export function countsAsUnread({ fromMe, system, call }: ChatMessage): boolean {
  if (fromMe || system) return false
  if (call === undefined) return true
  const { handled, result } = asRecord(call)
  return !handled && !SETTLED_CALLS.includes(result)
}

export function unreadCountOf(rows: readonly ChatMessage[], watermark: number): number {
  let count = 0
  for (const row of rows) if (row.ts > watermark && countsAsUnread(row)) count++
  return count
}

/**
 * Up to here everything has been read once the conversation was looked at. Own rows say nothing: the
 * clock that one was written under may have been hours ahead.
 */
export const watermarkFor = (rows: readonly ChatMessage[], fallback = 0): number =>
  rows.reduce((latest, { fromMe, ts }) => (fromMe ? latest : Math.max(latest, ts)), fallback)

/** Undefined where no row could be unread. */
export function watermarkForMarkUnread(rows: readonly ChatMessage[]): number | undefined {
  const counting = rows.filter(countsAsUnread)
  return counting.length > 0 ? watermarkFor(counting) - 1 : undefined
}

export const watermarkAfterIncoming = (current: number, ts: number, active: boolean): number =>
  active ? Math.max(current, ts) : current
