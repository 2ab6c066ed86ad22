/** What this device shares with the devices of its peers, and the lock that guards it. */
export { isOrderFreeControl, sendLockPriority } from './send-priority.ts'
export { createSessionLock, type SessionLock } from './session-lock.ts'
export {
  createSessionStore,
  pruneArchive,
  type SessionState,
  type SessionStore,
} from './session-store.ts'
export { localSessionTag, sessionStoragePrefixes } from './storage-keys.ts'
export { type ArchivedSession, type SessionArchive, serializeSession } from './stored-session.ts'
export type { WaitingKeys } from './stranger-keys.ts'
export { SessionStoreUnavailable } from './unavailable.ts'
