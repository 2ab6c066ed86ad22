import type { ForwardState } from './forward-search.ts'

export type ForwardItems = Extract<ForwardState, { batchId: string }>['items']
type ItemStatus = ForwardItems[number]['status']

/** The worst that has become of the messages for a target is what has become of the target. */
const WORSE: readonly ItemStatus[] = ['succeeded', 'pending', 'failed']

/** What the user has to know of a batch: who got everything, and who did not. */
export function projectForwardResult(items: ForwardItems) {
  const targets = new Map<string, ItemStatus>()
  for (const { targetId, status } of items) {
    const before = targets.get(targetId) ?? 'succeeded'
    targets.set(targetId, WORSE.indexOf(status) > WORSE.indexOf(before) ? status : before)
  }
  const rows = [...targets].flatMap(([targetId, status]) =>
    status === 'succeeded' ? [] : [{ targetId, status }],
  )
  return {
    succeeded: targets.size - rows.length,
    failed: rows.filter(({ status }) => status === 'failed').length,
    rows,
  }
}
