import { mapConcurrent, messageOf } from '../../../../lib/index.ts'
import type { Conversation } from '../../../message/timeline/index.ts'
import type { GkState } from '../../records/index.ts'
import { GROUP_STATE_CONCURRENCY, type GroupVerdict } from './index-entries.ts'

/** An empty conversation of a group that neither this device nor the account's index knows. */
export interface GhostCandidate {
  readonly groupId: string
  readonly kind: 'normal' | 'privacy'
}

type Listed = Pick<Conversation, 'kind' | 'groupId' | 'messages' | 'hasMore'>

export function selectGhostCandidates(
  conversations: readonly Listed[],
  isLocalGroup: (groupId: string) => boolean,
  /** Those that were looked at already. */
  decided: ReadonlySet<string>,
): GhostCandidate[] {
  return conversations.flatMap(({ kind, groupId, messages, hasMore }) => {
    if ((kind !== 'group' && kind !== 'privacy') || !groupId) return []
    if (isLocalGroup(groupId) || decided.has(groupId)) return []
    // Only then is it known to be empty.
    if (messages.length > 0 || hasMore !== false) return []
    return [{ groupId, kind: kind === 'privacy' ? kind : 'normal' }]
  })
}

/** 'verify': the store is to be asked by the identity that is here. */
export function ghostPrivacyVerdict(known: {
  readonly gkState: GkState
  /** The index of privacy groups was read in full. */
  readonly indexComplete: boolean
  readonly inIndex: boolean
}): 'verify' | 'unknown' | 'gone' {
  const { gkState, indexComplete, inIndex } = known
  if (gkState === 'present') return 'verify'
  return gkState === 'error' || !indexComplete || inIndex ? 'unknown' : 'gone'
}

export interface GhostSteps {
  verifyLocal(candidate: GhostCandidate): Promise<GroupVerdict['verdict']>
  removeEmptyConversation(groupId: string): Promise<boolean>
}

/** Never fails. */
export async function sweepGhostConversations(
  candidates: readonly GhostCandidate[],
  { verifyLocal, removeEmptyConversation }: GhostSteps,
): Promise<void> {
  await mapConcurrent(candidates, GROUP_STATE_CONCURRENCY, async (candidate) => {
    const { groupId } = candidate
    const group = `group=${groupId.slice(0, 8)}`
    const verdict = await verifyLocal(candidate).catch(() => 'unknown')
    if (verdict !== 'gone') return
    try {
      const isRemoved = await removeEmptyConversation(groupId)
      if (isRemoved) console.log(`[group-index] 清理残留空会话 ${group}`)
    } catch (error) {
      console.warn(`[group-index] 清理残留空会话失败 ${group}`, messageOf(error))
    }
  })
}
