/*
 * Remembers for a short while which meetings of the active account have ended, in memory and in a
 * key-value store. Activating an account empties the memory, loads its rows and prunes them; until
 * then queries answer false. Changes are written as whole snapshots through one serial queue. An
 * epoch, raised at each change of account, lets work that was waiting notice that its account has
 * been left.
 */
import { asList, asRecord, createSerialQueue, messageOf } from '../../lib/index.ts'

/**
 * An entry is kept through exactly 120,000 ms and goes one millisecond later.
 */
export const CALL_TERMINAL_STORE_TTL_MS = 120_000
export const CALL_TERMINAL_STORE_CAPACITY = 512
const KEY = 'call.terminals.v1:'

export interface CallTerminalStorePorts {
  kvGet(key: string): Promise<unknown>
  kvSet(key: string, value: unknown): Promise<void>
  serverTimeNow(): number
}

export type CallTerminalStore = ReturnType<typeof createCallTerminalStoreModule>

/**
 * The calls of the one active account that have just ended, also across a restart: an invitation
 * that comes late does not ring.
 */
export function createCallTerminalStoreModule({
  kvGet,
  kvSet,
  serverTimeNow,
}: CallTerminalStorePorts) {
  /** The one that was noted last stands last. */
  const endedAt = new Map<string, number>()
  const inTurn = createSerialQueue()
  let account: string | null = null
  let epoch = 0

  const snapshot = () => [...endedAt].map(([meetingId, at]) => ({ meetingId, at }))

  // Setting a known key would leave it in its old place; deleting it first moves it to the end,
  // where the limit of capacity reaches it last.
  function insert(meetingId: string, at: number): void {
    endedAt.delete(meetingId)
    endedAt.set(meetingId, at)
  }

  /** Tells whether anything was removed. */
  function prune(now: number): boolean {
    const before = endedAt.size
    for (const [meetingId, at] of endedAt) {
      if (now - at > CALL_TERMINAL_STORE_TTL_MS) endedAt.delete(meetingId)
    }
    // Counted after the expired ones are gone. With 515 left the surplus is 3, and the three at
    // the front are removed.
    const surplus = Math.max(0, endedAt.size - CALL_TERMINAL_STORE_CAPACITY)
    for (const meetingId of [...endedAt.keys()].slice(0, surplus)) endedAt.delete(meetingId)
    return endedAt.size < before
  }

  async function save(did: string): Promise<void> {
    // Taken before queueing, so a change of account during the wait cannot put another account's
    // rows under this key.
    const rows = snapshot()
    try {
      await inTurn(() => kvSet(KEY + did, rows))
    } catch (error) {
      console.warn('[call-terminal] save failed:', messageOf(error))
      // Passed on, so that note does not report as stored what was not.
      throw error
    }
  }

  async function load(did: string): Promise<readonly unknown[]> {
    try {
      // In turn: what an earlier activation still writes is read.
      return asList(await inTurn(() => kvGet(KEY + did)))
    } catch (error) {
      console.warn('[call-terminal] loading tombstones failed, starting empty:', messageOf(error))
      return []
    }
  }

  function begin(did: string | null): number {
    account = did
    endedAt.clear()
    // The account's name would not do as a mark: leaving it and coming back gives the same name
    // but a new epoch.
    return ++epoch
  }

  return {
    snapshot,
    prune,
    deactivate: (): void => void begin(null),

    async activateAccount(did: string): Promise<void> {
      const current = begin(did)
      const rows = await load(did)
      // Another activation or a deactivation came during the load, and the map is no longer this
      // call's to fill.
      if (current !== epoch) return
      for (const row of rows) {
        const { meetingId, at } = asRecord(row)
        if (typeof meetingId === 'string' && meetingId && typeof at === 'number') {
          insert(meetingId, at)
        }
      }
      if (!prune(serverTimeNow())) return
      // They expire anyway.
      await save(did).catch((error) =>
        console.warn('[call-terminal] pruning save failed:', messageOf(error)),
      )
    },

    has(did: string, meetingId: string, now = serverTimeNow()): boolean {
      if (did !== account) return false
      // Prunes the memory only; the stored rows are brought up to date by the next save.
      prune(now)
      return endedAt.has(meetingId)
    },

    /** True once it is stored, unless the account was left meanwhile. */
    async note(did: string, meetingId: string, now = serverTimeNow()): Promise<boolean> {
      if (did !== account || !meetingId) return false
      const current = epoch
      insert(meetingId, now)
      prune(now)
      await save(did)
      return current === epoch
    },

    async forget(did: string, meetingId: string): Promise<void> {
      // Writes only if the meeting was there.
      if (did === account && endedAt.delete(meetingId)) await save(did)
    },
  }
}
