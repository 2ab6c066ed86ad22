import { asList, didKey } from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'
import { createAccountEntries } from './account-entries.ts'

/** Whoever comes again has another epoch. */
const stayOf = (groupId: string, memberDid: string, joinedEpoch: number): string =>
  `${groupId}|${didKey(memberDid)}|${joinedEpoch}`
/** Stands for those who were there when the owner first looked. */
const baselineOf = (groupId: string): string => `${groupId}|*|*`

/** Earlier versions noted members, not stays. */
const formerJoinOf = (groupId: string, memberDid: string): string =>
  `${groupId}|${didKey(memberDid)}`
const formerBaselineOf = (groupId: string): string => `${groupId}|*`

/** Somebody who is in the group, and since when. */
interface Present {
  readonly memberRef: string
  readonly joinedEpoch: number
}

/** Of whose joining an owner has told the group, so that no stay is announced twice. Never fails. */
export function createAnnouncedJoinState(kv: Pick<Kv, 'get' | 'set'>) {
  const announced = createAccountEntries<true>(kv, {
    keyOf: (account) => `group.announcedJoin.v1.${account}`,
    decode: (stored) => asList(stored).map((entry) => [String(entry), true] as const),
    encode: (entries) => [...entries.keys()],
  })

  return {
    async hasAnnouncedJoin(
      ownDid: string,
      groupId: string,
      memberDid: string,
      joinedEpoch: number,
    ): Promise<boolean> {
      await announced.load(didKey(ownDid))
      if (announced.get(stayOf(groupId, memberDid, joinedEpoch))) return true
      // Until the owner looks for the first time, what was noted earlier is about the present stay.
      if (announced.get(baselineOf(groupId))) return false
      return announced.get(formerJoinOf(groupId, memberDid)) ?? false
    },

    async markAnnouncedJoin(
      ownDid: string,
      groupId: string,
      memberDid: string,
      joinedEpoch: number,
    ): Promise<void> {
      const stay = stayOf(groupId, memberDid, joinedEpoch)
      await announced.add(didKey(ownDid), () => [[stay, true]]).catch(() => {})
    },

    /** Counts only once for each group. */
    async baselineAnnouncedJoins(
      ownDid: string,
      groupId: string,
      present: readonly Present[],
    ): Promise<void> {
      const baseline = baselineOf(groupId)
      await announced
        .add(didKey(ownDid), (has) => {
          if (has(baseline)) return []
          const isOwed = ({ memberRef }: Present) =>
            has(formerBaselineOf(groupId)) && !has(formerJoinOf(groupId, memberRef))
          const stays = present
            .filter((member) => !isOwed(member))
            .map(({ memberRef, joinedEpoch }) => stayOf(groupId, memberRef, joinedEpoch))
          return [baseline, ...stays].map((entry) => [entry, true])
        })
        .catch(() => {})
    },
  }
}
