/*
 * Holds the preferences of the signed-in account in memory, stores them in its database and keeps
 * them in step with the remote exchange. A setter goes through `change`, which puts a new record
 * into the map, tells the listeners, and then pushes the shared fields and writes the record. A
 * sync goes the other way: pulled records enter the map, are written, and are taken back if that
 * fails; then owed pushes are sent. Leaving an account raises `generation`, which asynchronous
 * work compares after its waits before it touches the shared state. Until the stored records are
 * read, changes live in memory and are repeated afterwards.
 */
import type { ConvPref } from '../../../gateways/index.ts'
import { createListeners, createSerialQueue, messageOf } from '../../../lib/index.ts'
import {
  type ConversationDraft,
  type ConversationPreference,
  comparePrefForList,
  defaultPref,
  isMutedNow,
  isSameDraft,
  isVisible,
} from './preference.ts'
import { type AdoptReplay, type PrefSync, SYNCED_FIELDS, type SyncedField } from './sync.ts'

export interface ConvPrefsPorts<Db> {
  /**
   * The handle is asked for again at each write and is null while no database is open.
   */
  repository: {
    getAccountDb(): Db | null
    openAccountDb(did: string): Promise<Db>
    loadAllPrefs(db: Db): Promise<readonly ConversationPreference[]>
    upsertPref(db: Db, pref: ConversationPreference): Promise<void>
  }
  /** While it fails, everything stays on this device. */
  loadSync(): Promise<PrefSync>
  serverTimeNow(): number
  applyGroupNotePrefs(ownerDid: string, prefs: readonly ConvPref[]): Promise<void>
}

/**
 * Version and time are left out because `change` stamps them itself.
 */
type Patch = Partial<Omit<ConversationPreference, 'sessionId' | 'version' | 'updatedAt'>>

/** Gives what is to change; nothing where it is that way already. */
type Change = (pref: ConversationPreference) => Patch | undefined

/** Other devices tell of their changes only once, and hear of this one's only when it has arrived. */
const SYNC_AGAIN_MS = 10_000
/** A timer stands still while the machine sleeps. */
const LONGEST_TIMER_MS = 60_000

const logWriteFailure = (error: unknown): void =>
  console.warn('[conv-prefs] 写库失败:', messageOf(error))

export type ConvPrefsStore = ReturnType<typeof createConvPrefsStore>

/** How the signed-in account keeps its conversations. Each change makes a new map. */
export function createConvPrefsStore<Db>(ports: ConvPrefsPorts<Db>) {
  const { repository, loadSync, serverTimeNow, applyGroupNotePrefs } = ports
  const listeners = createListeners<[isWriting?: boolean]>((error) =>
    console.warn('[conv-prefs] listener failed:', messageOf(error)),
  )
  const remoteListeners = createListeners<[readonly ConversationPreference[]]>((error) =>
    console.warn('[conv-prefs] listener failed:', messageOf(error)),
  )
  // Kept so that asking twice for an unset preference gives the same object, which lets callers
  // compare by identity. They hold nothing of an account and stay when it goes.
  const defaults = new Map<string, ConversationPreference>()
  let prefs: ReadonlyMap<string, ConversationPreference> = new Map()
  let ownerDid: string | null = null
  /** Work of an account that was left compares it. */
  let generation = 0
  // Shared by callers that load at the same time, and emptied after a failure so that the next
  // load tries again.
  let reading: Promise<void> | undefined
  let isRead = false
  /** Changes from before the stored records were there: they are made once more on top of them. */
  let early: (() => void)[] = []
  let syncInTurn = createSerialQueue()
  let openedSync: PrefSync | undefined
  let nextSync: ReturnType<typeof setTimeout> | undefined
  let muteEnd: ReturnType<typeof setTimeout> | undefined

  // Asking does not add to `prefs`: a conversation without a record stays absent from the
  // snapshot.
  function getPref(sessionId: string): ConversationPreference {
    const stored = prefs.get(sessionId) ?? defaults.get(sessionId)
    if (stored) return stored
    const pref = defaultPref(sessionId)
    defaults.set(sessionId, pref)
    return pref
  }

  /** Nothing else tells that a mute is over. */
  function awaitMuteEnd(): void {
    clearTimeout(muteEnd)
    const now = serverTimeNow()
    // An open-ended mute counts as 0 here and drops out, since there is no end to wait for.
    const ends = [...prefs.values()].flatMap(({ muted, muteUntil = 0 }) =>
      muted && muteUntil > now ? [muteUntil] : [],
    )
    if (ends.length === 0) return
    const end = Math.min(...ends)
    // An end 90 seconds away is reached by a timer of 60 and one of 30. Each looks at the server's
    // clock again, and the listeners are told only once the end has come.
    const look = () => {
      if (serverTimeNow() >= end) listeners.emit()
      awaitMuteEnd()
    }
    muteEnd = setTimeout(look, Math.min(end - now, LONGEST_TIMER_MS))
  }

  function put(changed: readonly ConversationPreference[], isWriting = false): void {
    // The earlier map is left as it was, so a snapshot handed out before does not change under its
    // holder, and `takeBack` can still read from it.
    const next = new Map(prefs)
    for (const pref of changed) next.set(pref.sessionId, pref)
    prefs = next
    if (changed.some(({ muteUntil }) => muteUntil !== undefined)) awaitMuteEnd()
    listeners.emit(isWriting)
  }

  /** Nothing is written over records that could not be read. */
  async function write(pref: ConversationPreference): Promise<void> {
    // Without an account, a finished read or an open database this resolves without having written
    // anything.
    const db = ownerDid !== null && isRead ? repository.getAccountDb() : null
    if (db) await repository.upsertPref(db, pref)
  }

  /** For the generation that it is made in. */
  function adoptReplayIn(current: number): AdoptReplay {
    return async (replayed, attempted) => {
      if (current !== generation) return
      const local = getPref(replayed.sessionId)
      // The local record has gone beyond the replay, so the replay has nothing newer to give.
      if (local.version > replayed.version) return
      const { version, updatedAt, pinned, pinnedAt, muted, muteUntil } = replayed
      // What the user has changed again meanwhile is newer than what was replayed.
      const isPinUntouched =
        local.pinned === attempted.pinned && local.pinnedAt === attempted.pinnedAt
      const isMuteUntouched =
        local.muted === attempted.muted && local.muteUntil === attempted.muteUntil
      // If version 5 was attempted, the user made it 6 by muting, and the replay was stored as 8,
      // the result has version 8, the replayed pin and the user's mute. `hidden` and the draft
      // stay local.
      const adopted = {
        ...local,
        version,
        updatedAt,
        ...(isPinUntouched && { pinned, pinnedAt }),
        ...(isMuteUntouched && { muted, muteUntil }),
        readWatermark: Math.max(local.readWatermark, replayed.readWatermark),
      }
      // There is no wait between reading the local record and this, so no change can slip in
      // between and be lost.
      put([adopted])
      await write(adopted).catch(logWriteFailure)
      if (current === generation) remoteListeners.emit([adopted])
    }
  }

  async function openSync(): Promise<PrefSync> {
    // Kept for the pushes, which then need not load it again; each sync asks `loadSync` anew.
    openedSync = await loadSync()
    return openedSync
  }

  async function push(pref: ConversationPreference, changed: SyncedField[]): Promise<void> {
    const current = generation
    const did = ownerDid
    if (did === null) return
    try {
      const sync = openedSync ?? (await openSync())
      if (current !== generation) return
      const { ok } = await sync.pushConvPref(pref, adoptReplayIn(current), changed, did)
      // The exchange keeps what it owes, so a later sync sends it; no separate retry is needed
      // here.
      if (!ok) syncLater(current)
    } catch (error) {
      console.warn('[conv-prefs] 上行异常:', messageOf(error))
    }
  }

  function change(sessionId: string, kind: 'synced' | 'local', changeOf: Change): void {
    // Such a change is shown at once but neither pushed nor written, since its version would not
    // yet build on the stored one.
    const isEarly = ownerDid !== null && !isRead
    // The whole call is kept and not its patch, so it is judged afresh against the stored record.
    // This comes before the check for an empty patch: what changes nothing now may change
    // something then.
    if (isEarly) early.push(() => change(sessionId, kind, changeOf))
    const before = getPref(sessionId)
    const patch = changeOf(before)
    if (!patch) return
    const isSynced = kind === 'synced'
    // Local changes keep the version, as the other devices do not see them. Spreading false adds
    // nothing.
    const stamp = isSynced && { version: before.version + 1, updatedAt: serverTimeNow() }
    const next = { ...before, ...patch, ...stamp }
    // True only where one draft replaces another; the first words and the clearing of a draft are
    // ordinary changes, because they can alter the list.
    put([next], Boolean(before.draft && patch.draft))
    if (isEarly) return
    // Only fields whose value really differs are named: pinning anew what is pinned sends just
    // `pinnedAt`.
    if (isSynced)
      void push(
        next,
        SYNCED_FIELDS.filter((field) => before[field] !== next[field]),
      )
    write(next).catch(logWriteFailure)
  }

  async function read(did: string): Promise<void> {
    const current = generation
    try {
      const stored = await repository.loadAllPrefs(await repository.openAccountDb(did))
      if (current !== generation) return
      // Drops what the early changes had put into the map; they are made again just below.
      prefs = new Map(stored.map((pref) => [pref.sessionId, pref]))
      // Must be set before the early changes run again, or they would queue themselves once more
      // instead of being pushed and written.
      isRead = true
      const again = early
      early = []
      for (const changeAgain of again) changeAgain()
      // `put` sets the timer only for records it is given, so the ends of mutes just read need
      // this call.
      awaitMuteEnd()
    } catch (error) {
      logWriteFailure(error)
    }
    // Without this, a failed read of an account that was left would empty `reading` for the one
    // that followed.
    if (current !== generation) return
    if (!isRead) reading = undefined
    listeners.emit()
  }

  function forget(): void {
    // All older work is outdated by this one step. The new queue below also keeps the next account
    // from waiting behind a sync that hangs.
    generation++
    ownerDid = null
    reading = undefined
    isRead = false
    early = []
    syncInTurn = createSerialQueue()
    clearTimeout(nextSync)
    clearTimeout(muteEnd)
    prefs = new Map()
  }

  /** What is not stored here must come again, and is not taken for known until then. */
  function takeBack(
    failed: readonly ConversationPreference[],
    before: ReadonlyMap<string, ConversationPreference>,
  ): void {
    const next = new Map(prefs)
    for (const pref of failed) {
      const { sessionId } = pref
      const earlier = before.get(sessionId)
      // Another object here means that the user has changed the record since; that change stays.
      if (next.get(sessionId) !== pref) continue
      if (earlier) next.set(sessionId, earlier)
      else next.delete(sessionId)
    }
    prefs = next
    listeners.emit()
  }

  async function syncFor(did: string, current: number): Promise<void> {
    const isCurrent = () => current === generation
    // Gives undefined and not a default for an unknown conversation, so the exchange can tell that
    // nothing is here yet.
    const readLocal = (sessionId: string) => prefs.get(sessionId)

    async function adopt(remote: readonly ConversationPreference[]): Promise<void> {
      if (!isCurrent()) return
      const before = prefs
      // Shown before it is stored; `before` is what the failed ones return to.
      put(remote)
      // All are queued now: a change of the user's is written after them.
      const writes = await Promise.allSettled(remote.map(write))
      if (!isCurrent()) return
      const failed = remote.filter((_, index) => writes[index].status === 'rejected')
      if (failed.length > 0) takeBack(failed, before)
      // Where some writes failed, the listeners still hear of the records that were stored.
      if (failed.length < remote.length) {
        remoteListeners.emit(remote.filter((pref) => !failed.includes(pref)))
      }
      // Thrown on so that the pull ends before it moves its cursor, and the failed records are
      // listed again.
      for (const outcome of writes) if (outcome.status === 'rejected') throw outcome.reason
    }

    if (!isCurrent()) return
    const sync = await openSync()
    if (!isCurrent()) return
    const pulled = await sync.pullConvPrefs(readLocal, adopt, did, applyGroupNotePrefs)
    if (!isCurrent()) return
    // After the pull, so that owed changes go out on top of what was just merged.
    const pushed = await sync.flushPendingPush(readLocal, adoptReplayIn(current), did)
    if (sync.pendingPushIds().length > 0) syncLater(current)
    const { applied, skipped, maxOwnerSeq } = pulled
    console.log(
      `[conv-prefs] 同步完成 applied=${applied} skipped=${skipped} pushed=${pushed} cursor=${maxOwnerSeq}`,
    )
  }

  function syncLater(current: number): void {
    if (current !== generation) return
    // One timer at most: several failed pushes in a row end in a single sync, 10 seconds after the
    // last of them.
    clearTimeout(nextSync)
    nextSync = setTimeout(syncConvPrefs, SYNC_AGAIN_MS)
  }

  /** Never fails: what could not be read is read later. */
  async function syncConvPrefs(): Promise<void> {
    // Taken before the turn comes, so a sync that waited past a change of account does nothing.
    const did = ownerDid
    const current = generation
    if (did === null) return
    clearTimeout(nextSync)
    try {
      await syncInTurn(() => syncFor(did, current))
    } catch (error) {
      console.warn('[conv-prefs] 同步失败(降级为纯本地):', messageOf(error))
      syncLater(current)
    }
  }

  function setDraft(sessionId: string, draft: ConversationDraft | undefined): void {
    change(sessionId, 'local', (pref) => (isSameDraft(pref.draft, draft) ? undefined : { draft }))
  }

  return {
    getPref,
    setDraft,
    /** `isWriting` where nothing is new but the words of a draft, as with most keys. */
    subscribeConvPrefs: listeners.add,
    getSnapshot: () => prefs,

    /** Never fails. What is changed meanwhile holds over what is read. */
    async loadConvPrefsForDid(did: string): Promise<void> {
      // Going straight from one account to another forgets the first. The same account keeps its
      // map and joins the read that is running or done.
      if (ownerDid !== null && ownerDid !== did) forget()
      ownerDid = did
      reading ??= read(did)
      await reading
    },

    clearConvPrefsInMemory(): void {
      // The memory is emptied at once, while the state of the exchange is cleared once it has been
      // loaded.
      forget()
      listeners.emit()
      loadSync().then(
        (sync) => sync.clearPrefSyncState(),
        () => {},
      )
    },

    /** Tells of records that another device has changed. */
    subscribeRemotePrefs: remoteListeners.add,

    syncConvPrefs,

    /** Pinning what is pinned renews the time of the pin. */
    setPinned(sessionId: string, pinned: boolean): void {
      const pinnedAt = pinned ? serverTimeNow() : undefined
      change(sessionId, 'synced', () => ({ pinned, pinnedAt }))
    },

    setMuted(sessionId: string, muted: boolean, until?: number): void {
      // Lifting a mute ignores a given end, so unmuting what is not muted changes nothing.
      const muteUntil = muted ? until : undefined
      change(sessionId, 'synced', (pref) =>
        pref.muted === muted && pref.muteUntil === muteUntil ? undefined : { muted, muteUntil },
      )
    },

    setHidden: (sessionId: string, hidden: boolean): void =>
      change(sessionId, 'local', () => ({ hidden })),

    setDeleted: (sessionId: string, deleted: boolean): void =>
      change(sessionId, 'local', () => ({ deleted })),

    reviveConversation: (sessionId: string): void =>
      change(sessionId, 'local', (pref) =>
        isVisible(pref) ? undefined : { hidden: false, deleted: false },
      ),

    // Moves only forward: a mark of 80 after one of 90 is dropped without a new version.
    advanceReadWatermark: (sessionId: string, readWatermark: number): void =>
      change(sessionId, 'synced', (pref) =>
        readWatermark > pref.readWatermark ? { readWatermark } : undefined,
      ),

    clearDraft: (sessionId: string): void => setDraft(sessionId, undefined),

    isConvMuted: (sessionId: string, now = serverTimeNow()): boolean =>
      isMutedNow(getPref(sessionId), now),
    isPrefMuted: (pref: ConversationPreference): boolean => isMutedNow(pref, serverTimeNow()),
    isConvVisible: (sessionId: string): boolean => isVisible(getPref(sessionId)),

    // Looks up each preference once before sorting. The given list keeps its order, and the
    // entries themselves are returned.
    sortSessionsForList: <Entry extends { sessionId: string; lastActiveAt: number }>(
      entries: readonly Entry[],
    ): Entry[] =>
      entries
        .map((entry) => ({
          entry,
          pref: getPref(entry.sessionId),
          lastActiveAt: entry.lastActiveAt,
        }))
        .sort(comparePrefForList)
        .map(({ entry }) => entry),
  }
}
