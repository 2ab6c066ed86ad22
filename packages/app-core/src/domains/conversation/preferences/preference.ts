import type { ChatMessage } from '../../message/index.ts'

/** What stands in the composer. It never leaves the device. */
export interface ConversationDraft {
  /** As it was typed, and never blank. */
  readonly text: string
  readonly mentions?: string[]
  readonly replyToMessageId?: string
  readonly updatedAt: number
}

/** What the account's devices keep in step. */
export interface SyncedPreference {
  readonly pinned: boolean
  readonly pinnedAt?: number
  readonly muted: boolean
  /** Absent: until it is lifted. */
  readonly muteUntil?: number
  /** Up to here the conversation has been read. */
  readonly readWatermark: number
  /** One more with each change. */
  readonly version: number
  readonly updatedAt: number
}

/** How the account keeps one conversation. */
export interface ConversationPreference extends SyncedPreference {
  readonly sessionId: string
  readonly hidden: boolean
  readonly deleted: boolean
  readonly draft?: ConversationDraft
}

export const defaultPref = (sessionId: string): ConversationPreference => ({
  sessionId,
  pinned: false,
  muted: false,
  readWatermark: 0,
  version: 0,
  updatedAt: 0,
  hidden: false,
  deleted: false,
})

export const syncedPartOf = (pref: SyncedPreference): SyncedPreference => {
  const { pinned, pinnedAt, muted, muteUntil, readWatermark, version, updatedAt } = pref
  return { pinned, pinnedAt, muted, muteUntil, readWatermark, version, updatedAt }
}

export const isMutedNow = (
  { muted, muteUntil }: Pick<SyncedPreference, 'muted' | 'muteUntil'>,
  now: number,
): boolean => muted && (muteUntil === undefined || now < muteUntil)

export const isVisible = ({
  hidden,
  deleted,
}: Pick<ConversationPreference, 'hidden' | 'deleted'>): boolean => !hidden && !deleted

interface ListEntry {
  readonly pref: ConversationPreference
  readonly lastActiveAt: number
}

/** Pinned conversations first, by the time of their pin; then whatever happened last. */
export function comparePrefForList(a: ListEntry, b: ListEntry): number {
  const pins = Number(b.pref.pinned) - Number(a.pref.pinned)
  const pinTimes = a.pref.pinned ? (b.pref.pinnedAt ?? 0) - (a.pref.pinnedAt ?? 0) : 0
  return pins || pinTimes || b.lastActiveAt - a.lastActiveAt
}

export interface DraftContext {
  readonly now: number
  readonly mentions?: readonly string[]
  readonly replyToMessageId?: string
}

/** Undefined for blanks. */
export function makeDraft(
  text: string,
  { now, mentions = [], replyToMessageId }: DraftContext,
): ConversationDraft | undefined {
  if (text.trim() === '') return
  return {
    text,
    ...(mentions.length > 0 && { mentions: [...mentions] }),
    ...(replyToMessageId && { replyToMessageId }),
    updatedAt: now,
  }
}

export const restoreDraft = (draft: ConversationDraft | undefined) => ({
  text: draft?.text ?? '',
  mentions: draft?.mentions ?? [],
  replyToMessageId: draft?.replyToMessageId,
})

export const isSameDraft = (
  a: ConversationDraft | undefined,
  b: ConversationDraft | undefined,
): boolean =>
  a?.text === b?.text &&
  a?.replyToMessageId === b?.replyToMessageId &&
  JSON.stringify(a?.mentions ?? []) === JSON.stringify(b?.mentions ?? [])

/** Writing something brings a conversation up too. */
export const lastActiveAtOf = (
  draft: ConversationDraft | undefined,
  lastMessageAt: number,
): number => Math.max(draft?.updatedAt ?? lastMessageAt, lastMessageAt)

export const hasMentionOfMe = (
  messages: readonly ChatMessage[],
  isMentioningMe: (text: string) => boolean,
): boolean =>
  messages.some(
    ({ fromMe, system, undecryptable, text }) =>
      !fromMe && !system && !undecryptable && isMentioningMe(text),
  )
