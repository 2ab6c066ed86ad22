/** The engine as a whole: it starts, stops and catches up, for whichever account is signed in. */
export { createSyncTiming, type SyncTiming } from './sync-timing.ts'
