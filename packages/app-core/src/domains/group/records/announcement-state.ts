/*
 * Keeps the latest announcement view of each group in memory and tells listeners when it changes.
 * A view that is set goes into the map, then to the seen records, then listeners are told; a
 * record loaded later fetches the view back through `cached`. The bound account decides whose
 * views and banners are served, while the stored keys are read and written without asking it.
 * Forgetting in memory leaves storage alone; clearing a group removes its stored record and key
 * too.
 */
import {
  asRecord,
  bytesToHex,
  createListeners,
  didHex,
  hexToBytes,
  messageOf,
} from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'
import type { GroupKey } from '../membership.ts'
import type { GroupAnnouncement } from './announcement.ts'
import { createAnnouncementSeen } from './announcement-seen.ts'
import { parseSecret } from './parse-secret.ts'

const NO_ANNOUNCEMENT: GroupAnnouncement = { hasEnc: false, plain: null, metaVersion: 0 }

/**
 * Meta version counts, so the same text under version 8 after 7 is still a change. So is a text
 * that becomes readable, as undefined differs from it.
 */
const isSameView = (a: GroupAnnouncement, b: GroupAnnouncement): boolean =>
  a.hasEnc === b.hasEnc &&
  a.metaVersion === b.metaVersion &&
  a.plain?.text === b.plain?.text &&
  a.plain?.at === b.plain?.at

const keyOf = (did: string, groupId: string): string => `ann-key.${didHex(did)}.${groupId}`

export type AnnouncementState = ReturnType<typeof createAnnouncementState>

/**
 * The announcements of the signed-in account's groups as they are shown, which of them the user has
 * read, and the key by which a new member reads one that was sealed before they came.
 */
export function createAnnouncementState(storage: SecretStore) {
  const warn = (what: string) => (error: unknown) =>
    console.warn(`[announce] ${what}`, messageOf(error))
  const listeners = createListeners<[]>(warn('listener failed'))
  // Keyed by group alone: a view set for another account takes the place of the one there.
  const views = new Map<string, { readonly account: string; readonly view: GroupAnnouncement }>()
  /** Undefined: of any account. Null: of none. */
  let bound: string | null | undefined

  // No hex equals null, so null refuses everybody, while undefined lets everybody through.
  const isRefused = (did: string): boolean => bound !== undefined && bound !== didHex(did)

  function cached(did: string, groupId: string): GroupAnnouncement | undefined {
    const entry = views.get(groupId)
    return entry?.account === didHex(did) ? entry.view : undefined
  }

  const seen = createAnnouncementSeen(storage, cached, listeners.emit)

  // Listeners come last, so that they find the views and seen records already emptied.
  function forget(next: string | null): void {
    bound = next
    views.clear()
    seen.reset()
    listeners.emit()
  }

  return {
    subscribeAnnouncements: listeners.add,

    getAnnouncement: (groupId: string): GroupAnnouncement =>
      views.get(groupId)?.view ?? NO_ANNOUNCEMENT,

    /** An older view than the one that is shown changes nothing. */
    setAnnouncement(groupId: string, view: GroupAnnouncement, did: string): void {
      if (isRefused(did)) return
      const shown = cached(did, groupId)
      // With 8 shown, 6 is dropped; another text at 8 is taken. Only this account's own view is
      // compared.
      if (shown && (shown.metaVersion > view.metaVersion || isSameView(shown, view))) return
      views.set(groupId, { account: didHex(did), view })
      // Changes a loaded record before its first wait, so listeners told below already get the new
      // banner id. Only the disk write is left running, and its failure is logged there.
      void seen.observe(did, groupId, view)
      listeners.emit()
    },

    /** Names what the user has not read yet. */
    getAnnouncementBannerId: (did: string, groupId: string): string | undefined =>
      isRefused(did) ? undefined : seen.getAnnouncementBannerId(did, groupId),

    markAnnouncementBodySeen: async (
      did: string,
      groupId: string,
      bannerId: string,
    ): Promise<boolean> => !isRefused(did) && seen.markAnnouncementBodySeen(did, groupId, bannerId),

    async hydrateAnnouncementSeen(did: string, groupId: string): Promise<void> {
      if (!isRefused(did)) await seen.hydrateAnnouncementSeen(did, groupId)
    },

    // Undefined where there is no key, where it is not 64 lowercase hex digits, or where reading
    // fails, which is logged.
    async getAnnouncementKey(did: string, groupId: string): Promise<GroupKey | undefined> {
      try {
        const text = await storage.get(keyOf(did, groupId))
        const { e, k } = asRecord(text ? parseSecret(text) : undefined)
        const isKey = typeof e === 'number' && typeof k === 'string' && /^[0-9a-f]{64}$/.test(k)
        return isKey ? { epoch: e, key: hexToBytes(k) } : undefined
      } catch (error) {
        warn('读公告钥失败:')(error)
      }
    },

    // Unlike reading, a failed write reaches the caller.
    putAnnouncementKey: (did: string, groupId: string, { epoch, key }: GroupKey): Promise<void> =>
      storage.set(keyOf(did, groupId), JSON.stringify({ e: epoch, k: bytesToHex(key) })),

    async clearAnnouncement(did: string, groupId: string): Promise<void> {
      if (cached(did, groupId)) views.delete(groupId)
      // Drops the record in memory at once and returns the pending removal, so listeners see the
      // group forgotten before the disk is done.
      const cleared = seen.clear(did, groupId)
      listeners.emit()
      await cleared
      await storage.remove(keyOf(did, groupId)).catch(warn('清公告钥失败:'))
    },

    /** From then on, other accounts are refused. */
    bindAnnouncementAccount(did: string): void {
      // Binding the same account again keeps its views; a change of account, or the first binding,
      // empties them.
      if (bound !== didHex(did)) forget(didHex(did))
    },

    // Refuses every account until one is bound again.
    clearAnnouncementsInMemory: (): void => forget(null),
  }
}
