import { groupTopic } from '../../../lib/index.ts'
import type { GroupTrafficPorts } from './ports.ts'
import { addressOf } from './wire-message.ts'

type OnIncoming = (groupId: string, payload: Uint8Array) => Promise<void>

/** Keeps this device listening to the account's groups, and to no others. */
export const createGroupSubscriptions = (
  { engine, groups, groupState }: GroupTrafficPorts,
  onIncomingGroup: OnIncoming,
) => {
  const { groupSubs } = groupState

  return {
    /** May be called at any time, and changes only what has to be changed. */
    refreshGroupSubs(): void {
      const transport = engine.transport()
      if (!transport || !engine.session() || !engine.connected()) return
      const groupIds = new Set(groups.getMyGroupIds())
      for (const groupId of groupIds) {
        if (groupSubs.has(groupId)) continue
        const unsubscribe = transport.subscribe(groupTopic(addressOf(groupId)), (payload) =>
          onIncomingGroup(groupId, payload),
        )
        groupSubs.set(groupId, unsubscribe)
        console.log('[relay-service] 订阅群 topic', groupId.slice(0, 8))
      }
      for (const [groupId, unsubscribe] of groupSubs) {
        if (groupIds.has(groupId)) continue
        groupSubs.delete(groupId)
        try {
          unsubscribe()
        } catch {
          // The connection has gone, and the subscription with it.
        }
        groupState.clearKeyRecovery(groupId)
        console.log('[relay-service] 退订群 topic(不在 my-groups)', groupId.slice(0, 8))
      }
    },

    /** For a meeting, whose topic lasts as long as the caller wants it to. */
    subscribeMeetingCtrl(topic: string, onPayload: (payload: Uint8Array) => void): () => void {
      const transport = engine.transport()
      if (transport) return transport.subscribe(topic, onPayload)
      console.warn('[relay-service] 未启动,会控订阅落空 —— 入会时机早于 Waku 连上?')
      return () => {}
    },
  }
}
