import type { MyGroupRef, MyPrivacyGroupRef } from '../../../../gateways/index.ts'
import { mapConcurrent, messageOf } from '../../../../lib/index.ts'

/** A group in the account's index. */
export type GroupIndexEntry =
  | { readonly kind: 'normal'; readonly ref: MyGroupRef }
  | { readonly kind: 'privacy'; readonly ref: MyPrivacyGroupRef }

export interface GroupVerdict {
  /** Whether the account is in the group, as far as its store could tell. */
  readonly verdict: 'member' | 'gone' | 'unknown'
  readonly name?: string
}

export interface GroupIndexSteps {
  /** This device has the group. */
  isLocalGroup(groupId: string): boolean
  verify(entry: GroupIndexEntry): Promise<GroupVerdict>
  adopt(entry: GroupIndexEntry, name?: string): Promise<unknown>
  /** Whether the store has deleted it. */
  deleteRef(entry: GroupIndexEntry): Promise<boolean>
  removeEmptyConversation(groupId: string): Promise<boolean>
}

interface Pending {
  readonly entry: GroupIndexEntry
  failures: number
  /** For how many rounds it is left alone. */
  skip: number
}

/** How many groups are looked at at a time. */
export const GROUP_STATE_CONCURRENCY = 3
const MAX_SKIP_ROUNDS = 29

const keyOf = ({ kind, ref }: GroupIndexEntry): string => `${kind}:${ref.groupId}`

/**
 * What becomes of groups that the account's index names and this device does not have: they are taken
 * in, or their entry goes. Those of which nobody can tell are tried again, ever more rarely. Nothing
 * here fails.
 */
export function createGroupIndex() {
  /** By account. */
  const pending = new Map<string, Map<string, Pending>>()
  const retrying = new Set<string>()

  async function verify(entry: GroupIndexEntry, steps: GroupIndexSteps): Promise<GroupVerdict> {
    try {
      return await steps.verify(entry)
    } catch (error) {
      const group = `group=${entry.ref.groupId.slice(0, 8)}`
      console.warn(`[group-index] 核实失败,稍后重试 ${group}`, messageOf(error))
      return { verdict: 'unknown' }
    }
  }

  async function forget(entry: GroupIndexEntry, steps: GroupIndexSteps): Promise<void> {
    const { groupId } = entry.ref
    const group = `group=${groupId.slice(0, 8)}`
    try {
      const isDeleted = await steps.deleteRef(entry)
      console.log(`[group-index] 已离开的群,删除索引 ${group} deleted=${isDeleted}`)
    } catch (error) {
      console.warn(`[group-index] 删除索引失败(下次冷启动重试) ${group}`, messageOf(error))
    }
    try {
      await steps.removeEmptyConversation(groupId)
    } catch (error) {
      console.warn(`[group-index] 清理空会话失败 ${group}`, messageOf(error))
    }
  }

  /** 'unknown': to be tried again. */
  async function settle(
    entry: GroupIndexEntry,
    steps: GroupIndexSteps,
  ): Promise<'done' | 'unknown'> {
    const { verdict, name } = await verify(entry, steps)
    if (verdict === 'unknown') return 'unknown'
    if (verdict === 'gone') {
      await forget(entry, steps)
      return 'done'
    }
    try {
      await steps.adopt(entry, name)
    } catch (error) {
      const group = `group=${entry.ref.groupId.slice(0, 8)}`
      console.warn(`[group-index] 恢复群失败 ${group}`, messageOf(error))
    }
    return 'done'
  }

  return {
    async reconcileIndexEntries(
      did: string,
      entries: readonly GroupIndexEntry[],
      steps: GroupIndexSteps,
    ): Promise<void> {
      const table = pending.get(did) ?? new Map<string, Pending>()
      pending.set(did, table)
      const missing = entries.filter(({ ref }) => !steps.isLocalGroup(ref.groupId))
      await mapConcurrent(missing, GROUP_STATE_CONCURRENCY, async (entry) => {
        const outcome = await settle(entry, steps)
        if (outcome === 'done') table.delete(keyOf(entry))
        else table.set(keyOf(entry), { entry, failures: 0, skip: 0 })
      })
    },

    /** One round. Called while another one runs, it does nothing. */
    async retryPendingIndexEntries(did: string, steps: GroupIndexSteps): Promise<void> {
      const table = pending.get(did)
      if (!table?.size || retrying.has(did)) return
      retrying.add(did)
      await mapConcurrent([...table], GROUP_STATE_CONCURRENCY, async ([key, record]) => {
        if (steps.isLocalGroup(record.entry.ref.groupId)) {
          table.delete(key)
        } else if (record.skip > 0) {
          record.skip--
        } else if ((await settle(record.entry, steps)) === 'done') {
          table.delete(key)
        } else {
          record.failures++
          record.skip = Math.min(2 ** record.failures - 1, MAX_SKIP_ROUNDS)
        }
      }).finally(() => retrying.delete(did))
    },

    isPendingIndexEntry: (did: string, entry: GroupIndexEntry): boolean =>
      pending.get(did)?.has(keyOf(entry)) ?? false,
  }
}
