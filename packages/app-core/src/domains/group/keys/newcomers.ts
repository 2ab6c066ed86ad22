import { messageOf, settledWithin, sleep } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { chainPosition } from '../key-chain.ts'
import type { GroupKind } from '../membership.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import type { KeyDistribution } from './distribution.ts'
import type { KeyDebtBook } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyKeys } from './privacy-keys.ts'
import type { PrivacyMemberships } from './privacy-member.ts'
import type { createPrivacyRequests } from './privacy-requests.ts'

/** Then the text goes out as it is. */
const PATIENCE_MS = 10_000
const RETRY_MS = 500
/** A key that is on the way has come by then. */
const KEY_COMES_MS = 5_000

/**
 * What is sealed with a key from before they joined, newcomers can never read, and whoever was removed
 * can read what is sealed with the last key that they had. Whoever was away knows of neither, and would
 * write just that until the first pull has told.
 */
export function createNewcomerWatch(
  ports: GroupKeyPorts,
  debts: KeyDebtBook,
  { followLastJoin, replaceKey, settleDebts }: KeyDistribution,
  { isOwner, memberOf, rekey }: PrivacyMemberships,
  { distributePrivacyGroupKey }: PrivacyKeys,
  { maybeSendPrivacyKeyReq }: ReturnType<typeof createPrivacyRequests>,
) {
  const lookOnce = pendingGroupWork<string, void>()
  const followed = new Set<string>()

  const newestPlace = async ({ did }: DeviceSession, groupId: string, kind: GroupKind) => {
    const newest = (await ports.readGroupKeys(did, groupId)).at(-1)
    return newest && chainPosition(kind, newest.epoch)
  }

  /** An epoch that nobody's joining began is that of a removal: its key is on the way. */
  async function hasReached(
    self: DeviceSession,
    groupId: string,
    kind: GroupKind,
    epoch: number,
  ): Promise<boolean> {
    if (((await newestPlace(self, groupId, kind)) ?? 0) >= epoch) return true
    // Or this device has yet to make it, before it seals anything.
    return (await debts.read(self.did, groupId)).removed.size > 0
  }

  /** Whether this device has the group's newest key. */
  async function followPrivacyJoins(self: DeviceSession, groupId: string): Promise<boolean> {
    const member = await memberOf(groupId)
    const newest = await newestPlace(self, groupId, 'privacy')
    if (!member || newest === undefined) return true
    const { gk } = member
    const { keyEpoch } = await ports.checkPrivacyMember(groupId, gk.sign.publicKey)
    if (keyEpoch <= newest) return true
    // Whoever holds a newcomer's key takes them to have it: derived here, it also goes out.
    if (!ports.connected()) return false
    await distributePrivacyGroupKey(groupId)
    const active = ports
      .cachedPrivacyRoster(groupId, gk)
      .filter(({ status }) => status === 'active')
    const reached = (await newestPlace(self, groupId, 'privacy')) ?? 0
    if (active.some(({ joinedEpoch }) => joinedEpoch > reached)) return false
    return hasReached(self, groupId, 'privacy', keyEpoch)
  }

  async function followNormalJoins(self: DeviceSession, groupId: string): Promise<boolean> {
    const newest = await newestPlace(self, groupId, 'normal')
    if (newest === undefined) return true
    const group = await ports.getGroup(groupId)
    if (!group || group.keyEpoch <= newest) return true
    if (!(await followLastJoin(self, groupId))) return false
    return hasReached(self, groupId, 'normal', group.keyEpoch)
  }

  /** For a removal by another own device that has gone before it could make the key. */
  async function makeUp(self: DeviceSession, groupId: string, kind: GroupKind): Promise<void> {
    if (kind === 'normal') {
      await replaceKey(self, groupId, [])
      void settleDebts(self, groupId)
      return
    }
    const member = await memberOf(groupId)
    if (member && (await rekey(member))) await distributePrivacyGroupKey(groupId, undefined, true)
  }

  async function look(groupId: string, kind: GroupKind): Promise<void> {
    const self = ports.session()
    const follow = kind === 'privacy' ? followPrivacyJoins : followNormalJoins
    const begunAt = performance.now()
    const waited = () => performance.now() - begunAt
    while (self && ports.sameAccount(self) && waited() < PATIENCE_MS) {
      if (await follow(self, groupId).catch(() => false)) return
      await sleep(RETRY_MS)
      if (kind === 'privacy') maybeSendPrivacyKeyReq(groupId)
      if (isOwner(groupId) && waited() > KEY_COMES_MS) {
        await makeUp(self, groupId, kind).catch((error) =>
          console.warn('[group-key-flow] key after a removal elsewhere:', messageOf(error)),
        )
      }
    }
  }

  return {
    /**
     * To be called before a text is sealed. Only the first one after a time away waits, and not for
     * long where nobody answers. Never fails.
     */
    async awaitNewcomers(groupId: string, kind: GroupKind): Promise<void> {
      if (followed.has(groupId)) return
      await lookOnce(groupId, async () => {
        await settledWithin(PATIENCE_MS, look(groupId, kind))
        followed.add(groupId)
      })
    },

    /** Somebody may have joined unheard. */
    forgetNewcomers: (): void => followed.clear(),
  }
}
