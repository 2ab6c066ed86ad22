import type { createInstallation } from '../../message/testing/account.ts'
import { createConversationTimeline } from '../list/index.ts'
import { createConvPrefsStore, type PrefSync } from '../preferences/index.ts'

type Run = ReturnType<ReturnType<typeof createInstallation>['start']>

const unsynchronised = (): Promise<PrefSync> => Promise.reject(new Error('not synchronised'))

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
    ...storage,
    ...chats,
    ...prefs,
    daoDeleteConversation: chats.deleteConversation,
    setPrefMuted: prefs.setMuted,
    discardMediaSources() {},
    stopConversationFileSends() {},
    allMyGroups: () => [],
  })
  await prefs.loadConvPrefsForDid(did)
  await storage.loadChatForDid(did)
  return { prefs, timeline }
}
