import { bytesToHex, didKey } from '../../../lib/index.ts'
import type { GroupKey } from '../membership.ts'

interface LentKey extends GroupKey {
  readonly givers: Set<string>
}

/**
 * Keys for which there is only one member's word. They open messages, and nothing is sealed with them.
 * They go with the program: what they have opened is on the timeline.
 */
export function createLentKeys() {
  const lent = new Map<string, LentKey[]>()
  const placeOf = (did: string, groupId: string): string => `${didKey(did)}/${groupId}`
  const lentIn = (did: string, groupId: string) => lent.get(placeOf(did, groupId)) ?? []

  return {
    /** Answers how many members have given this key by now. */
    lendGroupKey(did: string, groupId: string, { epoch, key }: GroupKey, giver: string): number {
      const keys = lentIn(did, groupId)
      const isSame = (other: LentKey) =>
        other.epoch === epoch && bytesToHex(other.key) === bytesToHex(key)
      const known = keys.find(isSame)
      const { givers } = known ?? { givers: new Set<string>() }
      givers.add(didKey(giver))
      if (!known) lent.set(placeOf(did, groupId), [...keys, { epoch, key, givers }])
      return givers.size
    },

    /** Those of one epoch: members may have given several, of which one is right. */
    lentGroupKeys: (did: string, groupId: string, epoch: number): Uint8Array[] =>
      lentIn(did, groupId)
        .filter((each) => each.epoch === epoch)
        .map(({ key }) => key),

    forgetLentKeys: (did: string, groupId: string): void => void lent.delete(placeOf(did, groupId)),
  }
}
