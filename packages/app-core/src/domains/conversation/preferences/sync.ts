import type { ConvPref } from '../../../gateways/index.ts'
import type { ConversationPreference, SyncedPreference } from './preference.ts'

/** Those that a change can be about. */
export const SYNCED_FIELDS = [
  'pinned',
  'pinnedAt',
  'muted',
  'muteUntil',
  'readWatermark',
] as const satisfies readonly (keyof SyncedPreference)[]

export type SyncedField = (typeof SYNCED_FIELDS)[number]

export type ReadLocal = (sessionId: string) => ConversationPreference | undefined

/** Takes over what was written at the store in place of what was tried first. */
export type AdoptReplay = (
  replayed: ConversationPreference,
  attempted: ConversationPreference,
) => Promise<void>

/** The exchange of preferences with the account's store. */
export interface PrefSync {
  pullConvPrefs(
    readLocal: ReadLocal,
    /** All at once: for each call a list of a thousand conversations is drawn anew. */
    writeLocal: (prefs: readonly ConversationPreference[]) => Promise<void>,
    ownerDid: string,
    applyGroupNotes?: (ownerDid: string, prefs: readonly ConvPref[]) => Promise<void>,
  ): Promise<{ applied: number; skipped: number; maxOwnerSeq: number }>
  /**
   * To be called before the changed record is stored, as it notes at once what is owed: if the program
   * ended in between, the record would pass for one that the store knows.
   */
  pushConvPref(
    pref: ConversationPreference,
    adoptReplay: AdoptReplay,
    changed: readonly SyncedField[],
    ownerDid: string,
  ): Promise<{ ok: boolean; retried: boolean }>
  /** How many of the failed pushes have succeeded now. */
  flushPendingPush(
    readLocal: ReadLocal,
    adoptReplay: AdoptReplay,
    ownerDid: string,
  ): Promise<number>
  /** The sessions whose last push has not succeeded yet. */
  pendingPushIds(): string[]
  clearPrefSyncState(): void
}
