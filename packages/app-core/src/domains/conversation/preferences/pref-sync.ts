import type { ConvPref, ConvPrefGateway } from '../../../gateways/index.ts'
import {
  asList,
  asRecord,
  createKeyedQueue,
  isStaleVersion,
  messageOf,
  parseJson,
} from '../../../lib/index.ts'
import { mergeRemote, type RemotePreference } from './merge.ts'
import { type ConversationPreference, defaultPref } from './preference.ts'
import type { AdoptReplay, PrefSync, SyncedField } from './sync.ts'

export interface PrefSyncPorts<Db>
  extends Pick<ConvPrefGateway, 'getConvPref' | 'listAllConvPrefs' | 'putConvPref'> {
  repository: {
    getAccountDb(): Db | null
    readCursor(db: Db, scope: string): Promise<{ cursor: string } | null>
    writeCursor(db: Db, scope: string, cursor: string, at: number): Promise<void>
  }
  /** Tells the account's other devices to pull. Pins and read marks wait until they do so anyway. */
  notifyMuteCommitted(ownerDid: string): Promise<void>
  serverTimeNow(): number
}

const CONV_PREF_SCOPE = 'conv_pref'
/** Holds what is owed, for when the program ends first. */
const OWED_SCOPE = 'conv_pref_owed'

/** What is set together is sent and taken over together. */
const PARTS = {
  pin: ['pinned', 'pinnedAt'],
  mute: ['muted', 'muteUntil'],
} as const satisfies Record<string, readonly SyncedField[]>

type Part = keyof typeof PARTS

type Marks = Pick<ConversationPreference, 'sessionId' | (typeof PARTS)[Part][number]>

/** A push that has not succeeded yet, with those parts of the preference that it is to change. */
interface Owed {
  readonly ownerDid: string
  readonly pref: Marks
  readonly parts: readonly Part[]
}

const isSamePart = (part: Part, a: Marks, b: Marks): boolean =>
  PARTS[part].every((field) => a[field] === b[field])

/** The preference with these parts of another one. */
const withParts = (
  pref: ConversationPreference,
  { pinned, pinnedAt, muted, muteUntil }: Marks,
  parts: readonly Part[],
): ConversationPreference => ({
  ...pref,
  ...(parts.includes('pin') && { pinned, pinnedAt }),
  ...(parts.includes('mute') && { muted, muteUntil }),
})

const isOwed = (value: unknown): value is Owed => {
  const { ownerDid, pref, parts } = asRecord(value)
  const { sessionId } = asRecord(pref)
  return typeof ownerDid === 'string' && typeof sessionId === 'string' && Array.isArray(parts)
}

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
  /** By session, the last change of each. Another map for each account: work that outlives it compares it. */
  let owed = new Map<string, Owed>()
  /** The sessions of which an attempt has not succeeded, or not yet. */
  let attempted = new Set<string>()
  let inTurn = createKeyedQueue()
  let restoring: Promise<void> | undefined
  /** As it is stored. */
  let keptOwed = ''

  /** Whether the account and its database are still those of now. */
  function liveness(): () => boolean {
    const [map, db] = [owed, repository.getAccountDb()]
    return () => map === owed && db === repository.getAccountDb()
  }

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

  async function writeOwnerSeq(cursor: number): Promise<void> {
    const db = repository.getAccountDb()
    if (db === null) return
    try {
      await repository.writeCursor(db, CONV_PREF_SCOPE, String(cursor), serverTimeNow())
    } catch (error) {
      console.warn('[convPref] 写水位失败,下次会重拉这一批:', messageOf(error))
    }
  }

  async function readOwed(): Promise<void> {
    const db = repository.getAccountDb()
    if (db === null) return
    const isLive = liveness()
    try {
      const stored = await repository.readCursor(db, OWED_SCOPE)
      if (!isLive()) return
      keptOwed = stored?.cursor ?? ''
      for (const entry of asList(parseJson(keptOwed)).filter(isOwed)) {
        owed.set(entry.pref.sessionId, entry)
        attempted.add(entry.pref.sessionId)
      }
    } catch (error) {
      console.warn('[convPref] what is owed was not read:', messageOf(error))
    }
  }

  /** Before anything is owed anew, what an earlier run has left. */
  function restore(): Promise<void> {
    restoring ??= readOwed()
    return restoring
  }

  /**
   * Read marks too: their version is the device's alone by now. Another device's pin under the same
   * one would never be taken over here, and the next change would take it away.
   */
  function keepOwed(): void {
    const db = repository.getAccountDb()
    const list = owed.size > 0 ? JSON.stringify([...owed.values()]) : ''
    if (db === null || list === keptOwed) return
    keptOwed = list
    repository.writeCursor(db, OWED_SCOPE, list, serverTimeNow()).catch((error) => {
      console.warn('[convPref] what is owed was not stored:', messageOf(error))
    })
  }

  /** A change that waits for its turn behind this one is still owed. */
  function settle(sessionId: string, entry: Owed | undefined): void {
    attempted.delete(sessionId)
    if (owed.get(sessionId) === entry) owed.delete(sessionId)
    keepOwed()
  }

  function notify(ownerDid: string): void {
    ports.notifyMuteCommitted(ownerDid).catch((error) => {
      console.warn('[convPref] mute notice failed:', messageOf(error))
    })
  }

  /** What this push changes, and what is owed from before and has stayed as it was since. */
  function partsOf(
    pref: ConversationPreference,
    changed: readonly SyncedField[],
    ownerDid: string,
  ): readonly Part[] {
    const earlier = owed.get(pref.sessionId)
    const isMeant = (part: Part) =>
      PARTS[part].some((field) => changed.includes(field)) ||
      (earlier?.ownerDid === ownerDid &&
        earlier.parts.includes(part) &&
        isSamePart(part, earlier.pref, pref))
    return (['pin', 'mute'] as const).filter(isMeant)
  }

  function owe(
    pref: ConversationPreference,
    changed: readonly SyncedField[],
    ownerDid: string,
  ): Owed {
    const { sessionId, pinned, pinnedAt, muted, muteUntil } = pref
    const marks = { sessionId, pinned, pinnedAt, muted, muteUntil }
    const entry = { ownerDid, pref: marks, parts: partsOf(pref, changed, ownerDid) }
    owed.set(sessionId, entry)
    keepOwed()
    return entry
  }

  /** On top of what another device has written since. Gives whether the mute is another one now. */
  async function replay(pref: ConversationPreference, parts: readonly Part[], ownerDid: string) {
    const { pref: stored } = await ports.getConvPref(pref.sessionId, ownerDid)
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
    const merged: ConversationPreference = {
      ...withParts(base, pref, parts),
      version: Math.max(stored?.version ?? 0, pref.version) + 1,
      updatedAt: serverTimeNow(),
    }
    return { merged, isOtherMute: !stored || !isSamePart('mute', base, merged) }
  }

  async function writePref(
    pref: ConversationPreference,
    entry: Owed,
    adoptReplay: AdoptReplay,
    isLive: () => boolean,
  ): Promise<{ ok: boolean; retried: boolean }> {
    const { sessionId } = pref
    const { ownerDid, parts } = entry
    /** Another device may have written meanwhile, and its version need not be higher than this one. */
    const isOverdue = attempted.has(sessionId)
    attempted.add(sessionId)
    const fail = (what: string, error: unknown): void =>
      console.warn(`[convPref] ${what}`, sessionId.slice(0, 8), messageOf(error))
    try {
      if (!isOverdue) {
        await ports.putConvPref(toConvPref(pref), ownerDid)
        if (isLive()) {
          settle(sessionId, entry)
          if (parts.includes('mute')) notify(ownerDid)
        }
        return { ok: true, retried: false }
      }
    } catch (error) {
      if (!isLive()) return { ok: false, retried: false }
      if (!isStaleVersion(error)) {
        fail('上行失败', error)
        return { ok: false, retried: false }
      }
    }
    try {
      const { merged, isOtherMute } = await replay(pref, parts, ownerDid)
      if (!isLive()) return { ok: false, retried: true }
      await ports.putConvPref(toConvPref(merged), ownerDid)
      if (!isLive()) return { ok: true, retried: true }
      settle(sessionId, entry)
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
      await restore()
      const cursor = await readOwnerSeq()
      if (!isLive()) return { applied: 0, skipped: 0, maxOwnerSeq: cursor }
      const listed = await ports.listAllConvPrefs(cursor, undefined, undefined, ownerDid)
      const { prefs, maxOwnerSeq } = listed
      const adopted = new Map<string, ConversationPreference>()
      let [applied, skipped] = [0, 0]
      if (isLive()) {
        for (const pref of prefs) {
          const { sessionAddr: id } = pref
          if (!id) {
            console.warn('[convPref] 远端一条缺 sessionAddr,跳过')
            continue
          }
          const local = adopted.get(id) ?? readLocal(id)
          const outcome = mergeRemote(local, toRemotePref(pref), defaultPref(id))
          if (outcome.action === 'apply') {
            // What has not arrived there yet is sent again on top of it.
            const merged = outcome.pref
            adopted.set(id, local ? withParts(merged, local, partsOf(local, [], ownerDid)) : merged)
            applied++
          } else skipped++
        }
        // In the turn of the merging: the user may change them at any time.
        if (adopted.size > 0) await writeLocal([...adopted.values()])
      }
      if (isLive()) await applyGroupNotes?.(ownerDid, prefs)
      if (isLive() && maxOwnerSeq > cursor) await writeOwnerSeq(maxOwnerSeq)
      return { applied, skipped, maxOwnerSeq }
    },

    async pushConvPref(pref, adoptReplay, changed, ownerDid) {
      const isLive = liveness()
      const gone = { ok: false, retried: false }
      await restore()
      if (!isLive()) return gone
      // Before its turn, which a silent store puts off: the program may end until then.
      const entry = owe(pref, changed, ownerDid)
      return inTurn(pref.sessionId, async () =>
        isLive() ? writePref(pref, entry, adoptReplay, isLive) : gone,
      )
    },

    async flushPendingPush(readLocal, adoptReplay, ownerDid) {
      const isLive = liveness()
      await restore()
      if (!isLive()) return 0
      let pushed = 0
      for (const [sessionId, entry] of [...owed]) {
        const again = async (): Promise<boolean> => {
          if (!isLive() || owed.get(sessionId) !== entry || entry.ownerDid !== ownerDid)
            return false
          const pref = readLocal(sessionId)
          if (pref) {
            const again = owe(pref, [], ownerDid)
            return (await writePref(pref, again, adoptReplay, isLive)).ok
          }
          settle(sessionId, entry)
          return false
        }
        if (await inTurn(sessionId, again)) pushed++
      }
      return pushed
    },

    pendingPushIds: () => [...owed.keys()],

    clearPrefSyncState() {
      owed = new Map()
      attempted = new Set()
      inTurn = createKeyedQueue()
      restoring = undefined
      keptOwed = ''
    },
  }
}
