import { asList, asRecord, messageOf, parseJson } from '../../../lib/index.ts'
import type { ConversationPreference } from './preference.ts'
import type { SyncedField } from './sync.ts'

export interface OwedPorts<Db> {
  getAccountDb(): Db | null
  readCursor(db: Db, scope: string): Promise<{ cursor: string } | null>
  writeCursor(db: Db, scope: string, cursor: string, at: number): Promise<void>
}

const SCOPE = 'conv_pref_owed'

/** What is set together is sent and taken over together. */
const PARTS = {
  pin: ['pinned', 'pinnedAt'],
  mute: ['muted', 'muteUntil'],
} as const satisfies Record<string, readonly SyncedField[]>

export type Part = keyof typeof PARTS

type Marks = Pick<ConversationPreference, 'sessionId' | (typeof PARTS)[Part][number]>

/** A push that has not succeeded yet, with those parts of the preference that it is to change. */
export interface Owed {
  readonly ownerDid: string
  readonly pref: Marks
  readonly parts: readonly Part[]
}

export const isSamePart = (part: Part, a: Marks, b: Marks): boolean =>
  PARTS[part].every((field) => a[field] === b[field])

/** The preference with these parts of another one. */
export const withParts = (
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

export type OwedBook = ReturnType<typeof createOwedBook>

/**
 * What one account's store has still to be told, the last change of each session. It is kept for when
 * the program ends first.
 */
export function createOwedBook<Db>(ports: OwedPorts<Db>, serverTimeNow: () => number) {
  const owed = new Map<string, Owed>()
  /** The sessions of which an attempt has not succeeded, or not yet. */
  const attempted = new Set<string>()
  let reading: Promise<void> | undefined
  let isRestored = false
  /** As it is stored. */
  let kept = ''

  async function read(): Promise<void> {
    const db = ports.getAccountDb()
    if (db === null) return
    try {
      const stored = await ports.readCursor(db, SCOPE)
      if (db !== ports.getAccountDb()) return
      kept = stored?.cursor ?? ''
      for (const entry of asList(parseJson(kept)).filter(isOwed)) {
        owed.set(entry.pref.sessionId, entry)
        attempted.add(entry.pref.sessionId)
      }
    } catch (error) {
      console.warn('[convPref] what is owed was not read:', messageOf(error))
    }
  }

  /**
   * Read marks too: their version is the device's alone by now. Another device's pin under the same
   * one would never be taken over here, and the next change would take it away.
   */
  function keep(): void {
    const db = ports.getAccountDb()
    const list = owed.size > 0 ? JSON.stringify([...owed.values()]) : ''
    if (db === null || list === kept) return
    kept = list
    ports.writeCursor(db, SCOPE, list, serverTimeNow()).catch((error) => {
      console.warn('[convPref] what is owed was not stored:', messageOf(error))
    })
  }

  /** What a push changes, and what is owed from before and has stayed as it was since. */
  function partsOf(
    pref: Marks,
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

  return {
    partsOf,
    entries: (): readonly Owed[] => [...owed.values()],
    isCurrent: (entry: Owed): boolean => owed.get(entry.pref.sessionId) === entry,

    /** Before anything is owed anew, what an earlier run has left. */
    restore(): Promise<void> {
      reading ??= read().finally(() => {
        isRestored = true
      })
      return reading
    },
    isRestored: (): boolean => isRestored,

    owe(pref: ConversationPreference, changed: readonly SyncedField[], ownerDid: string): Owed {
      const { sessionId, pinned, pinnedAt, muted, muteUntil } = pref
      const marks = { sessionId, pinned, pinnedAt, muted, muteUntil }
      const entry = { ownerDid, pref: marks, parts: partsOf(pref, changed, ownerDid) }
      owed.set(sessionId, entry)
      keep()
      return entry
    },

    /**
     * Whether one has been tried before and not succeeded: another device may have written meanwhile,
     * and its version need not be higher than this one.
     */
    noteAttempt({ pref: { sessionId } }: Owed): boolean {
      const isOverdue = attempted.has(sessionId)
      attempted.add(sessionId)
      return isOverdue
    },

    /** A change that waits for its turn behind this one is still owed. */
    settle(entry: Owed): void {
      const { sessionId } = entry.pref
      attempted.delete(sessionId)
      if (owed.get(sessionId) === entry) owed.delete(sessionId)
      keep()
    },
  }
}
