import type { ServerClock } from '../../../gateways/index.ts'
import { asNumber, asRecord, createKeyedQueue, didKey } from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'

export interface KeyDebtPorts extends Pick<ServerClock, 'serverTimeNow'> {
  chatKv(): Pick<Kv, 'get' | 'set' | 'remove'>
}

/** By member: when it was noted. No two notes have the same time. */
type Notes = ReadonlyMap<string, number>

export interface KeyDebts {
  /** To whom a key must still go. */
  readonly owed: Notes
  /** Who may have been removed while the others still use a key that they have. */
  readonly removed: Notes
}

export type NotedMember = readonly [member: string, notedAt: number]

const CHANGE_LASTS_MS = 600_000

/** Stands for whoever is a member when the keys go out. */
export const EVERYONE = '*'

const keyOf = (did: string, groupId: string): string =>
  `group.keyDebts.v1.${didKey(did)}.${groupId}`

const notesFrom = (stored: unknown): Notes =>
  new Map(Object.entries(asRecord(stored)).map(([member, at]) => [member, asNumber(at)]))

const without = (notes: Notes, settled: readonly NotedMember[]): Notes => {
  const left = new Map(notes)
  for (const [member, notedAt] of settled) {
    if (left.get(member) === notedAt) left.delete(member)
  }
  return left
}

export type KeyDebtBook = ReturnType<typeof createKeyDebts>

/**
 * What the owner of a group owes its members. It is noted before the store changes anything, so that
 * whoever was let in gets the keys, and whoever was removed loses them, even if the program dies in
 * between. Members of normal groups are named by account, those of privacy groups by signing key.
 */
export function createKeyDebts({ chatKv, serverTimeNow }: KeyDebtPorts) {
  const inTurn = createKeyedQueue()
  /** By group and member: when they were removed, and the epoch that began with it. */
  const gone = new Map<string, { readonly epoch: number; readonly at: number }>()
  let lastStamp = 0

  const stamp = (): number => {
    lastStamp = Math.max(lastStamp + 1, serverTimeNow())
    return lastStamp
  }

  async function load(key: string): Promise<KeyDebts> {
    const { owed, removed } = asRecord(await chatKv().get(key))
    return { owed: notesFrom(owed), removed: notesFrom(removed) }
  }

  const change = (
    did: string,
    groupId: string,
    next: (debts: KeyDebts) => Partial<KeyDebts>,
  ): Promise<void> => {
    const key = keyOf(did, groupId)
    return inTurn(key, async () => {
      const before = await load(key)
      const { owed, removed } = { ...before, ...next(before) }
      if (owed.size + removed.size === 0) {
        if (before.owed.size + before.removed.size > 0) await chatKv().remove(key)
        return
      }
      await chatKv().set(key, {
        owed: Object.fromEntries(owed),
        removed: Object.fromEntries(removed),
      })
    })
  }

  const noted = (members: readonly string[]): NotedMember[] =>
    members.map((member) => [member, stamp()])

  const added = (notes: Notes, members: readonly string[]): Notes =>
    new Map([...notes, ...noted(members)])

  const read = (did: string, groupId: string): Promise<KeyDebts> => {
    const key = keyOf(did, groupId)
    return inTurn(key, () => load(key))
  }

  return {
    read,

    /** Whether any of these removals still waits for a new key. */
    async hasOpen(did: string, groupId: string, removals: readonly NotedMember[]) {
      const { removed } = await read(did, groupId)
      return removals.some(([member, notedAt]) => removed.get(member) === notedAt)
    },

    /** The change of the members that it is about has come to the store by now, or never will. */
    isOver: ([, notedAt]: NotedMember): boolean => serverTimeNow() - notedAt > CHANGE_LASTS_MS,

    /** Answers the notes, by which they are settled. */
    async owe(did: string, groupId: string, members: readonly string[]): Promise<NotedMember[]> {
      const notes = noted(members)
      await change(did, groupId, ({ owed }) => ({ owed: new Map([...owed, ...notes]) }))
      return notes
    },

    noteRemoval: (did: string, groupId: string, member: string): Promise<void> =>
      change(did, groupId, ({ removed }) => ({ removed: added(removed, [member]) })),

    /** The store has removed them, and answered this epoch. */
    noteGone: (groupId: string, member: string, epoch: number): void =>
      void gone.set(`${groupId}/${member}`, { epoch, at: serverTimeNow() }),

    /** A store may list them as before for a while. Whoever has come back since has a later epoch. */
    isGone(groupId: string, member: string, joinedEpoch: number): boolean {
      const { epoch, at } = gone.get(`${groupId}/${member}`) ?? { epoch: 0, at: 0 }
      return joinedEpoch < epoch && Math.abs(serverTimeNow() - at) < CHANGE_LASTS_MS
    },

    /** These are done with; what has been noted anew meanwhile stays, and so does `stillOwed`. */
    settle: (
      did: string,
      groupId: string,
      done: {
        readonly owed?: readonly NotedMember[]
        readonly removed?: readonly NotedMember[]
        readonly stillOwed?: readonly string[]
      },
    ): Promise<void> =>
      change(did, groupId, ({ owed, removed }) => ({
        owed: added(
          without(owed, done.owed ?? []),
          (done.stillOwed ?? []).filter((member) => !owed.has(member)),
        ),
        removed: without(removed, done.removed ?? []),
      })),

    /** There is a new key, which everybody is owed; these no longer matter. */
    keyReplaced: (did: string, groupId: string, removed: readonly NotedMember[]): Promise<void> =>
      change(did, groupId, (debts) => ({
        owed: added(debts.owed, [EVERYONE]),
        removed: without(debts.removed, removed),
      })),
  }
}
