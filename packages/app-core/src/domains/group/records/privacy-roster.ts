/*
 * Caches member counts in memory and tells subscribers when one changes. A refresh fetches the
 * group's key, asks the gateway with it, and stores the count; snapshot reads the cache without
 * waiting. Refreshes of the same account and group that overlap share one request.
 */
import type { PrivacyGroupGateway } from '../../../gateways/index.ts'
import { createListeners, messageOf } from '../../../lib/index.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import type { PrivacyGk } from './privacy-gk.ts'

export interface PrivacyRosterPorts
  extends Pick<PrivacyGk, 'getGk'>,
    Pick<PrivacyGroupGateway, 'getPrivacyRoster'> {}

/** At first, the account knows of itself only. */
const ALONE = 1

const keyOf = (did: string, groupId: string): string => `${did}/${groupId}`

/** How many members each privacy group has, as its store said last. */
export function createPrivacyRoster({ getGk, getPrivacyRoster }: PrivacyRosterPorts) {
  const listeners = createListeners<[]>((error) =>
    console.warn('[group] member count listener failed:', messageOf(error)),
  )
  const counts = new Map<string, number>()
  const refreshOnce = pendingGroupWork<string, void>()

  async function refresh(did: string, groupId: string): Promise<void> {
    const gk = await getGk(did, groupId)
    // Without the group's key there is nothing to ask with, and the old count stays.
    if (!gk) return
    const { count } = await getPrivacyRoster(groupId, gk)
    const key = keyOf(did, groupId)
    // An equal count is not announced, so repeated refreshes don't wake the listeners. The
    // listeners get no arguments and read the new value through snapshot.
    if (counts.get(key) === count) return
    counts.set(key, count)
    listeners.emit()
  }

  return {
    subscribe: listeners.add,
    snapshot: (did: string, groupId: string): number => counts.get(keyOf(did, groupId)) ?? ALONE,

    /** Never fails: the count stays as it was. */
    async refreshPrivacyMemberCount(did: string, groupId: string): Promise<void> {
      if (!did || !groupId) return
      await refreshOnce(keyOf(did, groupId), () => refresh(did, groupId)).catch(() => {})
    },
  }
}
