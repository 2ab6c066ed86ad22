/*
 * Pulls single conversations outside the full pass, either on opening or for a push. The pulls for
 * opening log a failure and resolve anyway, whereas those for a push report a count, null, or
 * DID_NOT_RUN and let errors through. A push gives way to a running full pass unless asked to wait
 * for it. Such waiting pulls go through one sync object per conversation, kept until reset.
 */
import { bytesToHex, didKey, groupAddr, hexToBytes, messageOf } from '../../../../lib/index.ts'
import type { OfflinePulls } from './offline-pulls.ts'
import { createOfflineSync, DID_NOT_RUN, type OfflineSync } from './offline-sync.ts'

export type PushTarget = { readonly peerDid: string } | { readonly groupAddrHex: string }

export interface TargetedPullPorts extends Pick<OfflinePulls, 'pullPeer'> {
  isRunning(): boolean
  isStopping(): boolean
  /** The pass over all conversations. */
  readonly offlineSync: Pick<OfflineSync, 'busy' | 'idle'>
  syncMerged(): number
  getMyGroupIds(): readonly string[]
  pullGroup(groupId: string): Promise<unknown>
}

export type TargetedPulls = ReturnType<typeof createTargetedPulls>

/** One conversation at a time: the one that somebody opens, or that a push notice is about. */
export function createTargetedPulls(ports: TargetedPullPorts) {
  const { offlineSync, syncMerged } = ports
  // Keyed by 'peer:' or 'group:' plus the id, so that the two kinds cannot collide.
  const pulls = new Map<string, OfflineSync>()

  // A push carries only the group's address, so the address of each own group is derived and
  // compared until one matches.
  const groupOf = (addressHex: string): string | undefined =>
    ports
      .getMyGroupIds()
      .find((id) => bytesToHex(groupAddr(hexToBytes(id))) === addressHex.toLowerCase())

  // Measures by the difference: 5 before and 8 after gives 3. If a new pass set the count back and
  // it now stands at 2, the difference is -3; that yields DID_NOT_RUN while the pass is busy,
  // otherwise 0.
  async function countFrom(peerDid: string): Promise<number> {
    const before = syncMerged()
    await ports.pullPeer(peerDid)
    const merged = syncMerged() - before
    // A pass that began meanwhile has set the count back.
    return merged <= 0 && offlineSync.busy ? DID_NOT_RUN : Math.max(0, merged)
  }

  function runOnce(key: string, pull: () => Promise<number>): Promise<number> {
    // The first call's pull stays with the sync object; later calls with the same key reuse it, so
    // a pull must depend on nothing but its conversation.
    const sync = pulls.get(key) ?? createOfflineSync(pull)
    pulls.set(key, sync)
    return sync.run(true)
  }

  return {
    async pullPeerNow(peerDid: string): Promise<void> {
      if (!peerDid) return
      await ports.pullPeer(peerDid, { priority: 'high' }).catch((error) => {
        console.warn('[relay-service] 定向拉取失败(退回全量同步):', messageOf(error))
      })
    },

    async pullGroupNow(groupId: string): Promise<void> {
      if (!groupId || !ports.isRunning()) return
      await ports.pullGroup(groupId).catch((error) => {
        const group = groupId.slice(0, 8)
        console.warn('[relay-service] 定向拉群失败(退回全量同步):', group, messageOf(error))
      })
    },

    /** How much the push was about; null where only a pass over everything can tell. */
    async pullForPush(
      target: PushTarget,
      { afterCurrent = false }: { readonly afterCurrent?: boolean } = {},
    ): Promise<number | null> {
      if (!ports.isRunning()) return null
      if (ports.isStopping()) return DID_NOT_RUN
      if (offlineSync.busy) {
        if (!afterCurrent) return DID_NOT_RUN
        await offlineSync.idle()
        // Asked again because the account may have stopped during the wait.
        if (!ports.isRunning() || ports.isStopping()) return DID_NOT_RUN
      }
      if ('peerDid' in target) {
        const pull = () => countFrom(target.peerDid)
        return afterCurrent ? runOnce(`peer:${didKey(target.peerDid)}`, pull) : pull()
      }
      const groupId = groupOf(target.groupAddrHex)
      // Not one of the account's groups as far as is known here, so the caller is left to run the
      // full pass.
      if (groupId === undefined) return null
      const pull = async () => {
        await ports.pullGroup(groupId)
        // A group pull yields no count here, so 0 means that it ran, not that nothing came.
        return 0
      }
      return afterCurrent ? runOnce(`group:${groupId}`, pull) : pull()
    },

    reset(): void {
      // Each sync is reset before the map lets go of it, since callers may still be waiting on
      // one.
      for (const sync of pulls.values()) sync.reset()
      pulls.clear()
    },
  }
}
