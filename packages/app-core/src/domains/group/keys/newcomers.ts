import { settledWithin, sleep } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { chainPosition } from '../key-chain.ts'
import type { GroupKind } from '../membership.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import type { KeyDistribution } from './distribution.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyKeys } from './privacy-keys.ts'
import type { PrivacyMemberships } from './privacy-member.ts'

/** Then the text goes out as it is. */
const PATIENCE_MS = 10_000
const RETRY_MS = 500

/**
 * What is sealed with a key from before they joined, newcomers can never read. Whoever was away does
 * not know of them, and would write just that until the first pull has told.
 */
export function createNewcomerWatch(
  ports: GroupKeyPorts,
  { followLastJoin }: KeyDistribution,
  { memberOf }: PrivacyMemberships,
  { distributePrivacyGroupKey }: PrivacyKeys,
) {
  const lookOnce = pendingGroupWork<string, void>()
  const followed = new Set<string>()

  const newestPlace = async ({ did }: DeviceSession, groupId: string, kind: GroupKind) => {
    const newest = (await ports.readGroupKeys(did, groupId)).at(-1)
    return newest && chainPosition(kind, newest.epoch)
  }

  /** Whether this device has the key of whoever joined last. */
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
    return active.every(({ joinedEpoch }) => joinedEpoch <= reached)
  }

  async function followNormalJoins(self: DeviceSession, groupId: string): Promise<boolean> {
    const newest = await newestPlace(self, groupId, 'normal')
    if (newest === undefined) return true
    const group = await ports.getGroup(groupId)
    return !group || group.keyEpoch <= newest || followLastJoin(self, groupId)
  }

  async function look(groupId: string, kind: GroupKind): Promise<void> {
    const self = ports.session()
    const follow = kind === 'privacy' ? followPrivacyJoins : followNormalJoins
    const giveUpAt = performance.now() + PATIENCE_MS
    while (self && ports.sameAccount(self) && performance.now() < giveUpAt) {
      if (await follow(self, groupId).catch(() => false)) return
      await sleep(RETRY_MS)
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
