import { didKey, mapConcurrent, messageOf } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { isOfEarlierStay } from '../key-chain.ts'
import { groupKindOf } from '../records/index.ts'
import type { KeyDistribution } from './distribution.ts'
import type { KeyExchange } from './key-exchange.ts'
import { currentNeed, type GroupKeyRequests, MAX_REPLY_WAIT } from './key-requests.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyKeys } from './privacy-keys.ts'

const GROUP_KEY_RECOVERY_CONCURRENCY = 2
/** So long a key must be missing before its owner makes a new one, and so often it was asked for. */
export const GROUP_REKEY_FALLBACK_MS = 300_000
export const ROUNDS_BEFORE_REKEY = 2
const OWNER_REPLY_WAIT = GROUP_REKEY_FALLBACK_MS / 2

export const scopeOf = ({ did, deviceId }: DeviceSession, groupId: string): string =>
  `${did}/${deviceId}/${groupId}`

/** What `keyRecoveryGate` knows a group by. */
export const gateKeyOf = ({ did }: DeviceSession, groupId: string, epoch?: number): string =>
  `${didKey(did)}:${groupId}${epoch === undefined ? '' : `:${epoch}`}`

/** Since when a key is missing: restarts do not begin the wait anew. Noted here at the latest. */
export async function missingSince(
  { engine, groupState }: Pick<GroupKeyPorts, 'engine' | 'groupState'>,
  groupId: string,
): Promise<number> {
  const { chatKv, serverTimeNow } = engine
  const key = groupState.recoverSinceKey(groupId)
  const stored = await chatKv().get(key)
  const now = serverTimeNow()
  // A later one comes from a clock that was ahead.
  if (typeof stored === 'number' && stored <= now) return stored
  void chatKv()
    .set(key, now)
    .catch(() => {})
  return now
}

/** How a device gets back the keys of a normal group that it lacks. */
export function createKeyRecovery(
  ports: GroupKeyPorts,
  requests: GroupKeyRequests,
  { membersToAsk, requestGroupKey }: KeyExchange,
  { ownerRekey, settleDebts }: KeyDistribution,
  { payPrivacyDebts }: Pick<PrivacyKeys, 'payPrivacyDebts'>,
) {
  const { engine, gateway, groups, keyring, groupState, keyRecoveryGate } = ports
  const isEligible = (self: DeviceSession, groupId: string): boolean =>
    engine.sameAccount(self) && groups.getMyGroup(groupId) !== undefined

  /** Fails where the keys cannot be read: nothing is known to be missing then. */
  async function hasKey({ did }: DeviceSession, groupId: string, epoch?: number): Promise<boolean> {
    const held = await keyring.readGroupKeys(did, groupId)
    if (epoch !== undefined) return held.some((key) => key.epoch === epoch)
    const newest = held.at(-1)
    if (!newest) return false
    return !isOfEarlierStay(newest.epoch, did, groups.getGroupMembers(groupId))
  }

  async function requestGroupKeys(
    self: DeviceSession,
    groupId: string,
    ownerDid: string,
    need: string,
    epoch?: number,
  ): Promise<boolean> {
    const mustRekeySoon = epoch === undefined && didKey(ownerDid) === didKey(self.did)
    return requests.round({
      scope: scopeOf(self, groupId),
      need,
      candidates: [ownerDid, self.did, ...(await membersToAsk(self, groupId))],
      waitCap: mustRekeySoon ? OWNER_REPLY_WAIT : MAX_REPLY_WAIT,
      stillNeeded: async () =>
        !(await hasKey(self, groupId, epoch)) && isEligible(self, groupId) && engine.connected(),
      publish: (peer) => requestGroupKey(self, groupId, peer, epoch),
    })
  }

  async function recoverGroupKeyIfMissing(self: DeviceSession, groupId: string): Promise<void> {
    if (!isEligible(self, groupId)) return
    if (await hasKey(self, groupId)) {
      const wasMissing =
        groupState.keyRecovery.has(groupId) ||
        (await engine.chatKv().get(groupState.recoverSinceKey(groupId))) !== null
      if (wasMissing) groupState.clearKeyRecovery(groupId)
      else keyRecoveryGate.clear(gateKeyOf(self, groupId))
      if (groups.getMyGroup(groupId)?.role === 'owner') await settleDebts(self, groupId)
      return
    }
    const group = await gateway.getGroup(groupId)
    if (!group?.ownerDid || group.dissolved || !isEligible(self, groupId)) return
    const { keyRecovery } = groupState
    if (!keyRecovery.has(groupId)) {
      const since = await missingSince(ports, groupId)
      if (!isEligible(self, groupId)) return
      keyRecovery.set(groupId, { since, rounds: 0 })
    }
    groups.setGroupRecovering(groupId, true)

    const { ownerDid, keyEpoch } = group
    const hasTried = await requestGroupKeys(self, groupId, ownerDid, currentNeed(keyEpoch))
    if (!isEligible(self, groupId) || (await hasKey(self, groupId))) return
    const progress = keyRecovery.get(groupId)
    if (!progress || !isEligible(self, groupId)) return
    if (hasTried) progress.rounds++
    const hasWaited = engine.serverTimeNow() - progress.since >= GROUP_REKEY_FALLBACK_MS
    if (didKey(ownerDid) !== didKey(self.did)) return
    if (hasWaited && progress.rounds >= ROUNDS_BEFORE_REKEY) await ownerRekey(groupId, keyEpoch)
  }

  async function requestEpochKey(
    self: DeviceSession,
    groupId: string,
    epoch: number,
  ): Promise<void> {
    if (!isEligible(self, groupId) || (await hasKey(self, groupId, epoch))) return
    const known = groups
      .getGroupMembers(groupId)
      .find(({ role, status }) => role === 'owner' && status === 'active')?.memberRef
    const group = known ? undefined : await gateway.getGroup(groupId)
    const ownerDid = known ?? (group?.dissolved ? undefined : group?.ownerDid)
    if (ownerDid) await requestGroupKeys(self, groupId, ownerDid, `${epoch}`, epoch)
  }

  /** Asks for the group's key, or for that of one epoch. However often it is called, rarely. */
  async function recoverMissingGroupKey(groupId: string, epoch?: number): Promise<void> {
    const self = engine.session()
    const canAsk = () =>
      self !== null && isEligible(self, groupId) && engine.connected() && engine.deps() !== null
    if (!self || !canAsk()) return
    await keyRecoveryGate.run(gateKeyOf(self, groupId, epoch), async () => {
      if ((await groupKindOf(ports, self.did, groupId)) !== 'normal' || !canAsk()) return
      if (epoch === undefined) await recoverGroupKeyIfMissing(self, groupId)
      else if (await hasKey(self, groupId)) await requestEpochKey(self, groupId, epoch)
      else await recoverMissingGroupKey(groupId)
    })
  }

  return {
    recoverMissingGroupKey,

    /** Nobody waits for it. */
    recoverRestoredGroupKeys(groupIds: readonly string[]): void {
      const self = engine.session()
      if (!self || !engine.connected()) return
      void mapConcurrent(groupIds, GROUP_KEY_RECOVERY_CONCURRENCY, async (groupId) => {
        if (!engine.sameAccount(self)) return
        try {
          // Privacy groups have a way of their own, and share the gate: it must not find that closed.
          const kind = await groupKindOf(ports, self.did, groupId)
          if (kind === 'normal') await recoverMissingGroupKey(groupId)
          if (kind === 'privacy') await payPrivacyDebts(groupId)
        } catch (error) {
          const group = groupId.slice(0, 8)
          console.warn(`[relay-service] 恢复群钥失败 group=${group}`, messageOf(error))
        }
      })
    },
  }
}
