/*
 * Wires the parts of group messaging together and returns a flat selection of their methods. The
 * parts share one set of ports, and later ones are built from earlier ones: `opening`, `merge` and
 * `receipts` go to both the pulls and the ingress. `watchGroups` and `forgetTraffic` enclose the
 * time in which an account runs: the first subscribes, the second ends that and has the parts
 * forget their state.
 */
import { createGroupIngress } from './incoming.ts'
import { createGroupLeavings } from './leavings.ts'
import { createGroupMerge } from './merge.ts'
import { createGroupMutes } from './mutes.ts'
import { createGroupOpening } from './opening.ts'
import type { GroupTrafficPorts } from './ports.ts'
import { createGroupPulls } from './pulls.ts'
import { createGroupReceipts } from './read-receipts.ts'
import { createGroupSenders } from './senders.ts'
import { createGroupSubscriptions } from './subscriptions.ts'

export type GroupTraffic = ReturnType<typeof createGroupTraffic>

/** All that the account's groups say and hear. */
export function createGroupTraffic(ports: GroupTrafficPorts) {
  const { groups, services, keys } = ports
  // The callback reads `ingress`, a `const` declared further down. That works as long as no
  // payload is handed over before `createGroupIngress` has returned; an earlier one would throw.
  const { refreshGroupSubs, subscribeMeetingCtrl } = createGroupSubscriptions(
    ports,
    (groupId, payload) => ingress.onIncomingGroup(groupId, payload),
  )
  const mutes = createGroupMutes(ports)
  const leavings = createGroupLeavings(ports)
  const opening = createGroupOpening(ports)
  // `placeOf` is split off for the receipts, so it does not get into the returned object with the
  // other senders.
  const { placeOf, ...senders } = createGroupSenders(ports, refreshGroupSubs)
  const receipts = createGroupReceipts(ports, opening, { placeOf })
  const merge = createGroupMerge(ports, { ...receipts, mutes, leavings, refreshGroupSubs })
  const parts = { opening, merge, receipts }
  const pulls = createGroupPulls(ports, parts)
  const ingress = createGroupIngress(ports, parts, pulls.pullLater)
  let stopWatching = () => {}

  function look(): void {
    mutes.look()
    void leavings.look('normal')
  }

  return {
    ...senders,
    refreshGroupSubs,
    subscribeMeetingCtrl,
    pullGroup: pulls.pullGroup,
    pullGroups: pulls.pullGroups,
    isRead: pulls.isRead,
    mergeStoredGroupReaction: ingress.mergeStoredGroupReaction,
    sendGroupReadReceipt: receipts.sendGroupReadReceipt,
    sendPrivacyGroupRead: receipts.sendPrivacyGroupRead,
    privacyIdentityMatches: opening.privacyIdentityMatches,

    /** An account runs, and its groups are known. */
    watchGroups(): void {
      // A second call ends the subscriptions of the first, so a change of the groups never runs
      // `look` twice.
      stopWatching()
      const ends = [
        groups.subscribeMyGroups(look),
        services.subscribePrivacyMembers(() => void leavings.look('privacy')),
      ]
      stopWatching = () => {
        for (const end of ends) end()
      }
      // Does not wait for a first change: groups that are already known are looked at right away.
      look()
    },

    /** The account has gone. */
    forgetTraffic(): void {
      stopWatching()
      // Back to doing nothing, so that a later `watchGroups` does not end the same subscriptions
      // again.
      stopWatching = () => {}
      pulls.forgetLaterPulls()
      mutes.forget()
      leavings.forget()
      receipts.forgetOwnDevices()
      merge.forgetLive()
      keys.forgetStores()
      keys.forgetLaterDebts()
    },
  }
}
