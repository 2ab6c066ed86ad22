import { parseUint64 } from './uint64.ts'

const MAX_ROSTERS = 128

export interface Roster<Member> {
  readonly members: readonly Member[]
  /** Rises with every change of a member, if the store counts them. */
  readonly revision?: string
}

/** The decimal text in its shortest form, or nothing where the store does not count. */
export function parseMembersRevision(value: unknown): string | undefined {
  const revision = parseUint64(value)
  return revision && String(value).length <= 20 ? String(revision) : undefined
}

export const isOlder = (revision: string | undefined, known: string | undefined): boolean =>
  revision !== undefined && known !== undefined && BigInt(revision) < BigInt(known)

/** The rosters that were read last. An empty one is not worth a place. */
export function createRosterMemory<R extends Roster<unknown>>() {
  const rosters = new Map<string, R>()

  return {
    get: (key: string): R | undefined => rosters.get(key),

    keep(key: string, roster: R): void {
      rosters.delete(key)
      if (roster.members.length === 0) return
      const [oldest] = rosters.keys()
      if (rosters.size >= MAX_ROSTERS) rosters.delete(oldest)
      rosters.set(key, roster)
    },
  }
}
