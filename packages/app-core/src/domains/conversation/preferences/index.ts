/** How the account keeps each of its conversations. */
export {
  type LegacyMute,
  type MergeOutcome,
  mergeRemote,
  planMuteMigration,
  type RemotePreference,
} from './merge.ts'
export { createPrefSync, type PrefSyncPorts } from './pref-sync.ts'
export {
  type ConversationDraft,
  type ConversationPreference,
  comparePrefForList,
  type DraftContext,
  defaultPref,
  hasMentionOfMe,
  isMutedNow,
  isVisible,
  lastActiveAtOf,
  makeDraft,
  restoreDraft,
  type SyncedPreference,
  syncedPartOf,
} from './preference.ts'
export { directSessionId, groupSessionId, sessionIdOf } from './session-id.ts'
export { type ConvPrefsPorts, type ConvPrefsStore, createConvPrefsStore } from './store.ts'
export type { AdoptReplay, PrefSync, ReadLocal, SyncedField } from './sync.ts'
