import type { createInstallation } from '../../message/testing/account.ts'
import { createConversationTimeline } from '../list/index.ts'
import { createConvPrefsStore, type PrefSync } from '../preferences/index.ts'

type Run = ReturnType<ReturnType<typeof createInstallation>['start']>

/** For an account without other devices. */
const unsynchronised = async (): Promise<PrefSync> => ({
  pullConvPrefs: async () => ({ applied: 0, skipped: 0, maxOwnerSeq: 0 }),
  pushConvPref: async () => ({ ok: true, retried: false }),
  flushPendingPush: async () => 0,
  pendingPushIds: () => [],
  clearPrefSyncState() {},
})

/** An account's conversations and how it keeps them, put together as the program does it. */
export async function openConversations(
  { state, storage, chats, accounts, prefRows }: Run,
  did: string,
  loadSync = unsynchronised,
) {
  const prefs = createConvPrefsStore({
    repository: { ...accounts, ...prefRows },
    loadSync,
    serverTimeNow: state.serverTimeNow,
    applyGroupNotePrefs: async () => {},
  })
  const timeline = createConversationTimeline(state, {
    ...chats,
    ...storage,
    ...prefs,
    ...prefRows,
    setPrefMuted: prefs.setMuted,
    discardMediaSources() {},
    stopConversationFileSends() {},
    allMyGroups: () => [],
  })
  await prefs.loadConvPrefsForDid(did)
  await storage.loadChatForDid(did)
  return { prefs, timeline }
}
