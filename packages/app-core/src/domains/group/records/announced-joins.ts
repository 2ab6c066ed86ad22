import { asList, didKey } from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'
import { createAccountEntries } from './account-entries.ts'

const joinOf = (groupId: string, memberDid: string): string => `${groupId}|${didKey(memberDid)}`
/** Stands for those who were there when the owner first looked. */
const baselineOf = (groupId: string): string => `${groupId}|*`

/** Of whose joining an owner has told the group, so that nobody is announced twice. Never fails. */
export function createAnnouncedJoinState(kv: Pick<Kv, 'get' | 'set'>) {
  const announced = createAccountEntries<true>(kv, {
    keyOf: (account) => `group.announcedJoin.v1.${account}`,
    decode: (stored) => asList(stored).map((entry) => [String(entry), true] as const),
    encode: (entries) => [...entries.keys()],
  })

  return {
    async hasAnnouncedJoin(ownDid: string, groupId: string, memberDid: string): Promise<boolean> {
      await announced.load(didKey(ownDid))
      return announced.get(joinOf(groupId, memberDid)) ?? false
    },

    async markAnnouncedJoin(ownDid: string, groupId: string, memberDid: string): Promise<void> {
      const join = joinOf(groupId, memberDid)
      await announced.add(didKey(ownDid), () => [[join, true]]).catch(() => {})
    },

    /** Counts only once for each group. */
    async baselineAnnouncedJoins(
      ownDid: string,
      groupId: string,
      memberDids: readonly string[],
    ): Promise<void> {
      const baseline = baselineOf(groupId)
      const joins = [baseline, ...memberDids.map((did) => joinOf(groupId, did))]
      await announced
        .add(didKey(ownDid), (has) => (has(baseline) ? [] : joins.map((join) => [join, true])))
        .catch(() => {})
    },
  }
}
