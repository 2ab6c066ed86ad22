import { asRecord, didHex, messageOf } from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'
import { createAccountEntries } from './account-entries.ts'

const isTime = (entry: [string, unknown]): entry is [string, number] => typeof entry[1] === 'number'

/**
 * From when on this device shows a group that the account joined on another one. What came before
 * that is not its own history.
 */
export function createGroupVisibleFrom(kv: Pick<Kv, 'get' | 'set'>) {
  const cutoffs = createAccountEntries<number>(kv, {
    keyOf: (account) => `group-visible-from.v1.${account}`,
    decode: (stored) => Object.entries(asRecord(stored)).filter(isTime),
    encode: (entries) => Object.fromEntries(entries),
    onReadFailure: (error) =>
      console.warn('[group-visible-from] 读起点表失败(按无起点处理):', messageOf(error)),
  })

  return {
    loadGroupVisibleFrom: (did: string): Promise<void> => cutoffs.load(didHex(did)),

    /** Of the account that was loaded last. */
    groupVisibleFrom: cutoffs.get,

    /** The first one stays. If it cannot be written it holds until the program ends. */
    async setGroupVisibleFrom(did: string, groupId: string, since: number): Promise<void> {
      await cutoffs
        .add(didHex(did), () => [[groupId, since]])
        .catch((error) => {
          const group = groupId.slice(0, 8)
          const what = '起点落盘失败(重启后该群可能补拉到历史)'
          console.warn(`[group-visible-from] ${what}:`, group, messageOf(error))
        })
    },

    isBeforeVisibleFrom: (groupId: string, time: number): boolean =>
      time < (cutoffs.get(groupId) ?? Number.NEGATIVE_INFINITY),
  }
}
