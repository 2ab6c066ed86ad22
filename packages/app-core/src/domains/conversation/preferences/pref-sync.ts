/*
 * Exchanges one account's conversation preferences with a remote store: it pulls what was written
 * there since a cursor, pushes local changes, and sends again what is still owed. A push is noted
 * in the owed book, waits its turn in a queue kept per conversation, and is then written; if the
 * store calls its version stale, the changed parts are laid over the stored record and sent once
 * more. Work compares the book and the database with those it began with, so that nothing started
 * for one account touches the state of the next.
 */
import type { ConvPref, ConvPrefGateway } from '../../../gateways/index.ts'
import { createKeyedQueue, isStaleVersion, messageOf } from '../../../lib/index.ts'
import { mergeRemote, type RemotePreference } from './merge.ts'
import {
  createOwedBook,
  isSamePart,
  type Owed,
  type OwedPorts,
  type Part,
  withParts,
} from './owed.ts'
import { type ConversationPreference, defaultPref } from './preference.ts'
import type { AdoptReplay, PrefSync } from './sync.ts'

/**
 * `Db` is whatever handle the repository works with; it is only passed through and compared by
 * identity here.
 */
export interface PrefSyncPorts<Db>
  extends Pick<ConvPrefGateway, 'getConvPref' | 'listAllConvPrefs' | 'putConvPref'> {
  repository: OwedPorts<Db>
  /** Tells the account's other devices to pull. Pins and read marks wait until they do so anyway. */
  notifyMuteCommitted(ownerDid: string): Promise<void>
  serverTimeNow(): number
}

const CONV_PREF_SCOPE = 'conv_pref'

/**
 * The record to be sent has no absent times, so an open-ended mute goes out with `muteUntil` 0.
 * `hidden` and `deleted` are sent as false whatever they are here, which keeps them local to the
 * device.
 */
const toConvPref = (pref: ConversationPreference): ConvPref => ({
  sessionAddr: pref.sessionId,
  pinned: pref.pinned,
  pinnedAt: pref.pinnedAt ?? 0,
  muted: pref.muted,
  muteUntil: pref.muteUntil ?? 0,
  hidden: false,
  deleted: false,
  readWm: pref.readWatermark,
  version: pref.version,
  updatedAt: pref.updatedAt,
  ownerSeq: 0,
})

const toRemotePref = ({ sessionAddr, readWm, ...pref }: ConvPref): RemotePreference => ({
  sessionId: sessionAddr,
  pinned: pref.pinned,
  pinnedAt: pref.pinnedAt,
  muted: pref.muted,
  muteUntil: pref.muteUntil,
  readWatermark: readWm,
  version: pref.version,
  updatedAt: pref.updatedAt,
})

/** The exchange of one account's preferences with its store, until `clearPrefSyncState`. */
export function createPrefSync<Db>(ports: PrefSyncPorts<Db>): PrefSync {
  const { repository, serverTimeNow } = ports
  const newBook = () => createOwedBook(repository, serverTimeNow)
  /** Another one for each account: work that outlives it compares it. */
  let book = newBook()
  let inTurn = createKeyedQueue()

  /** Whether the account and its database are still those of now. */
  function liveness(): () => boolean {
    // The book is replaced when the state is cleared, so older work counts as outlived even if the
    // same account comes back.
    const [own, db] = [book, repository.getAccountDb()]
    return () => own === book && db === repository.getAccountDb()
  }

  // No database, no stored cursor, one that is not a number and a failed read all give 0, which
  // costs a full listing but misses nothing.
  async function readOwnerSeq(): Promise<number> {
    const db = repository.getAccountDb()
    if (db === null) return 0
    try {
      const stored = await repository.readCursor(db, CONV_PREF_SCOPE)
      return Number(stored?.cursor) || 0
    } catch (error) {
      console.warn('[convPref] 读水位失败,按 0 走(会全量拉一次):', messageOf(error))
      return 0
    }
  }

  // A failure is only logged: the older cursor stays, and the next pull lists the same records
  // again.
  async function writeOwnerSeq(cursor: number): Promise<void> {
    const db = repository.getAccountDb()
    if (db === null) return
    try {
      await repository.writeCursor(db, CONV_PREF_SCOPE, String(cursor), serverTimeNow())
    } catch (error) {
      console.warn('[convPref] 写水位失败,下次会重拉这一批:', messageOf(error))
    }
  }

  // Not awaited, because the preference has been stored by then and a lost notice must not make
  // the push count as failed.
  function notify(ownerDid: string): void {
    ports.notifyMuteCommitted(ownerDid).catch((error) => {
      console.warn('[convPref] mute notice failed:', messageOf(error))
    })
  }

  /** On top of what another device has written since. Gives whether the mute is another one now. */
  async function replay(pref: ConversationPreference, parts: readonly Part[], ownerDid: string) {
    const { pref: stored } = await ports.getConvPref(pref.sessionId, ownerDid)
    // Pin and mute come from the stored record, with 0 turned back into an absent time. The read
    // mark is the higher of the two, and what is local to the device stays as it is in `pref`.
    const base: ConversationPreference = stored
      ? {
          ...pref,
          pinned: stored.pinned,
          pinnedAt: stored.pinnedAt || undefined,
          muted: stored.muted,
          muteUntil: stored.muteUntil || undefined,
          readWatermark: Math.max(pref.readWatermark, stored.readWm),
        }
      : pref
    // The version goes one above both sides: with 7 stored and 5 here, 8 is sent. Merely raising
    // the local one to 6 would be stale again.
    const merged: ConversationPreference = {
      ...withParts(base, pref, parts),
      version: Math.max(stored?.version ?? 0, pref.version) + 1,
      updatedAt: serverTimeNow(),
    }
    // Without a stored record there is nothing to compare with, so the mute counts as changed.
    return { merged, isOtherMute: !stored || !isSamePart('mute', base, merged) }
  }

  // Tries a plain write first and the replay second, which also serves entries that the book calls
  // overdue. `retried` tells whether the second way was taken; failures are returned and not
  // thrown.
  async function writePref(
    pref: ConversationPreference,
    entry: Owed,
    adoptReplay: AdoptReplay,
    isLive: () => boolean,
  ): Promise<{ ok: boolean; retried: boolean }> {
    const { sessionId } = pref
    const { ownerDid, parts } = entry
    const isOverdue = book.noteAttempt(entry)
    const fail = (what: string, error: unknown): void =>
      console.warn(`[convPref] ${what}`, sessionId.slice(0, 8), messageOf(error))
    try {
      if (!isOverdue) {
        await ports.putConvPref(toConvPref(pref), ownerDid)
        // The record has arrived either way, hence `ok`. But `book` may be that of another account
        // by now, and the entry must not be settled there.
        if (isLive()) {
          book.settle(entry)
          if (parts.includes('mute')) notify(ownerDid)
        }
        return { ok: true, retried: false }
      }
    } catch (error) {
      if (!isLive()) return { ok: false, retried: false }
      // Only a stale version leads on to the replay. Any other failure leaves the entry unsettled,
      // for a later flush.
      if (!isStaleVersion(error)) {
        fail('上行失败', error)
        return { ok: false, retried: false }
      }
    }
    try {
      const { merged, isOtherMute } = await replay(pref, parts, ownerDid)
      // Nothing has been written yet on this second way, so the answer differs from the one after
      // the write below.
      if (!isLive()) return { ok: false, retried: true }
      await ports.putConvPref(toConvPref(merged), ownerDid)
      if (!isLive()) return { ok: true, retried: true }
      book.settle(entry)
      if (parts.includes('mute') && isOtherMute) notify(ownerDid)
      await adoptReplay(merged, pref)
      return { ok: true, retried: true }
    } catch (error) {
      if (isLive()) fail('412 重放仍失败', error)
      return { ok: false, retried: true }
    }
  }

  return {
    async pullConvPrefs(readLocal, writeLocal, ownerDid, applyGroupNotes) {
      const isLive = liveness()
      // The owed parts must be back before the merging, which asks the book for them.
      await book.restore()
      const cursor = await readOwnerSeq()
      if (!isLive()) return { applied: 0, skipped: 0, maxOwnerSeq: cursor }
      const listed = await ports.listAllConvPrefs(cursor, undefined, undefined, ownerDid)
      const { prefs, maxOwnerSeq } = listed
      const adopted = new Map<string, ConversationPreference>()
      let [applied, skipped] = [0, 0]
      if (isLive()) {
        for (const pref of prefs) {
          const { sessionAddr: id } = pref
          // Such a record belongs to no conversation; it is counted neither as applied nor as
          // skipped.
          if (!id) {
            console.warn('[convPref] 远端一条缺 sessionAddr,跳过')
            continue
          }
          // A conversation listed twice is merged the second time with the outcome of the first,
          // not with the local record from before.
          const local = adopted.get(id) ?? readLocal(id)
          const outcome = mergeRemote(local, toRemotePref(pref), defaultPref(id))
          if (outcome.action === 'apply') {
            // What has not arrived there yet is sent again on top of it.
            const merged = outcome.pref
            adopted.set(
              id,
              local ? withParts(merged, local, book.partsOf(local, [], ownerDid)) : merged,
            )
            applied++
          } else skipped++
        }
        // In the turn of the merging: the user may change them at any time.
        if (adopted.size > 0) await writeLocal([...adopted.values()])
      }
      if (isLive()) await applyGroupNotes?.(ownerDid, prefs)
      // Last on purpose: if storing the records throws, the cursor stays behind them and they are
      // listed again. It never moves backwards.
      if (isLive() && maxOwnerSeq > cursor) await writeOwnerSeq(maxOwnerSeq)
      return { applied, skipped, maxOwnerSeq }
    },

    async pushConvPref(pref, adoptReplay, changed, ownerDid) {
      const isLive = liveness()
      const gone = { ok: false, retried: false }
      if (!book.isRestored()) await book.restore()
      if (!isLive()) return gone
      // Before its turn, which a silent store puts off: the program may end until then.
      const entry = book.owe(pref, changed, ownerDid)
      // Asked again when the turn comes, since the pushes ahead of it may have outlasted the
      // account.
      return inTurn(pref.sessionId, async () =>
        isLive() ? writePref(pref, entry, adoptReplay, isLive) : gone,
      )
    },

    async flushPendingPush(readLocal, adoptReplay, ownerDid) {
      const isLive = liveness()
      await book.restore()
      if (!isLive()) return 0
      let pushed = 0
      for (const entry of book.entries()) {
        const { sessionId } = entry.pref
        const again = async (): Promise<boolean> => {
          // The entry may have been dealt with while it waited behind another push of the same
          // conversation.
          if (!isLive() || !book.isCurrent(entry) || entry.ownerDid !== ownerDid) return false
          // Sends the preference as it is now, not as it was when the entry was made.
          const pref = readLocal(sessionId)
          if (pref) {
            const again = book.owe(pref, [], ownerDid)
            return (await writePref(pref, again, adoptReplay, isLive)).ok
          }
          // With no local record there is nothing to send, so the entry is closed without counting
          // as pushed.
          book.settle(entry)
          return false
        }
        if (await inTurn(sessionId, again)) pushed++
      }
      return pushed
    },

    pendingPushIds: () => book.entries().map(({ pref }) => pref.sessionId),

    clearPrefSyncState() {
      // The new book outdates all running work, and the new queue spares the next account from
      // waiting behind it.
      book = newBook()
      inTurn = createKeyedQueue()
    },
  }
}
