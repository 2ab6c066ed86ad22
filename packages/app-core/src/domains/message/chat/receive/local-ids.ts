import type { JournalEntry, JournalStore } from '../dependencies.ts'

export interface LocalId {
  readonly id: string
  /** The message is on the timeline already. */
  readonly isKnown: boolean
}

type Store = Pick<JournalStore, 'existingMessageIds' | 'journalBatch' | 'deleteMany'>

/** The ids that name messages on the timelines of the entries' own peers. */
async function knownAmong(store: Store, entries: readonly JournalEntry[]): Promise<Set<string>> {
  const byPeer = Map.groupBy(entries, ({ peerDid }) => peerDid)
  const known = await Promise.all(
    Array.from(byPeer, ([peer, own]) =>
      store.existingMessageIds(
        own.map(({ id }) => id),
        peer,
      ),
    ),
  )
  return new Set(known.flat())
}

/** Takes the entries of one account, and answers in their order. */
async function journalFrom(store: Store, entries: readonly JournalEntry[]): Promise<LocalId[]> {
  const taken = new Set(await store.journalBatch(entries))
  // Only now: a message leaves the journal when it is on the timeline, and it must be found in one.
  const present = new Set(await store.existingMessageIds(entries.map(({ id }) => id)))
  const shown = entries.filter(({ id }) => present.has(id))
  const known = await knownAmong(store, shown)
  const isTaken = ({ id }: JournalEntry) => taken.has(id) || (present.has(id) && !known.has(id))

  const apart = entries
    .filter(isTaken)
    .map((entry) => ({ ...entry, id: `${entry.id}~${entry.senderHex}` }))
  const others = apart.length > 0 ? await journalFrom(store, apart) : []
  const superfluous = shown.filter(({ id }) => !taken.has(id)).map(({ id }) => id)
  if (superfluous.length > 0) await store.deleteMany(superfluous)
  return entries.map((entry) => {
    const other = isTaken(entry) ? others.shift() : undefined
    return other ?? { id: entry.id, isKnown: known.has(entry.id) }
  })
}

/**
 * Anybody can claim a device id, and with it the ids of that device's messages. The account that
 * comes second gets other ids on this device, so that neither's messages hide the other's.
 */
export async function journalUnderOwnIds(
  store: Store,
  entries: readonly JournalEntry[],
): Promise<Map<JournalEntry, LocalId>> {
  const ids = new Map<JournalEntry, LocalId>()
  for (const own of Map.groupBy(entries, ({ senderHex }) => senderHex).values()) {
    const localIds = await journalFrom(store, own)
    for (const [index, entry] of own.entries()) ids.set(entry, localIds[index])
  }
  return ids
}
