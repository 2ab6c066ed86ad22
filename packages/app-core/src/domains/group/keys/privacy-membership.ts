import { bytesToHex, didKey, hexToBytes, messageOf } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { pendingGroupWork } from '../pending-group-work.ts'
import { wasPrivacyMemberAtDissolution } from '../traffic/index.ts'
import type { KeyDebtBook } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyKeys } from './privacy-keys.ts'
import type { PrivacyMember, PrivacyMemberships } from './privacy-member.ts'
import { GROUP_KEY_RECOVERY_RETRY_MS } from './recovery-gate.ts'
import { makeRoom } from './small-table.ts'

const MAX_KICK_CHECKS = 256
/** The store has confirmed the membership: this epoch needs no other look. */
const SETTLED = Number.POSITIVE_INFINITY

type KickCheck = 'skipped' | 'failed' | 'active' | 'removed'

/**
 * Finds out that the account is no longer in a privacy group, of which nobody tells it. An identity
 * that is dropped cannot be had back, so only a clear answer of the store drops one.
 */
export function createPrivacyMembershipChecks(
  ports: GroupKeyPorts,
  debts: KeyDebtBook,
  { isStill, isOwner, memberOf, rekey, forgetStep }: PrivacyMemberships,
  { distributePrivacyGroupKey, forgetSealed }: PrivacyKeys,
) {
  const { engine, privacyGateway, groups, keyring, announcements, groupState, traffic } = ports
  const { serverTimeNow } = engine
  const privacyKickChecks = new Map<string, Promise<void> | number>()
  const privacyDissolution = pendingGroupWork<string, boolean>()

  /** For a group that has ended for the account while it was away, perhaps after some last words. */
  function dropOnceRead(member: PrivacyMember, reason: string, isToTheLast = false): void {
    const { self, groupId } = member
    const lookAgain = () =>
      void reconcile(member).catch((error) =>
        console.warn('[privacy] membership check failed:', messageOf(error)),
      )
    if (!traffic().isRead(groupId, lookAgain, isToTheLast)) return
    dropPrivacyGroupLocally(self.did, groupId, reason)
    traffic().refreshGroupSubs()
  }

  /** The conversation stays, and with it what was said. */
  function dropPrivacyGroupLocally(did: string, groupId: string, reason: string): void {
    groups.removeMyGroup(groupId)
    ports.gk.clearMySignPub(did, groupId)
    void ports.gk.clearGk(did, groupId).catch(() => {})
    void keyring.clearGroupKeyRing(did, groupId).catch(() => {})
    forgetStep(did, groupId).catch((error) =>
      console.warn('[privacy] clearing key-step marker failed:', messageOf(error)),
    )
    groupState.clearKeyRecovery(groupId)
    forgetSealed(groupId)
    console.warn(`[relay-service] ⚠️ ${reason} group=${groupId.slice(0, 8)} → 本地清理`)
  }

  /** A store that does not know the group says nothing about its members; nor is its owner one. */
  async function isMember({ groupId, gk, signPub }: PrivacyMember): Promise<boolean | undefined> {
    const row = await privacyGateway.checkPrivacyMember(groupId, gk.sign.publicKey)
    if (row.exists && row.status === 'active') return true
    const group = await privacyGateway.getPrivacyGroup(groupId)
    return group ? group.ownerAnon === signPub : undefined
  }

  async function detectPrivacyKicked(groupId: string, keyEpoch: number): Promise<KickCheck> {
    const member = await memberOf(groupId)
    if (!member) return 'skipped'
    const { did } = member.self
    const held = await keyring.readGroupKeys(did, groupId)
    if (held.some(({ epoch }) => epoch >= keyEpoch)) return 'skipped'
    let isActive: boolean | undefined
    try {
      isActive = await isMember(member)
    } catch (error) {
      const group = groupId.slice(0, 8)
      console.warn('[privacy] membership check failed:', group, messageOf(error))
    }
    if (isActive === undefined) return 'failed'
    if (!(await isStill(member))) return 'skipped'
    if (isActive) return 'active'
    dropPrivacyGroupLocally(did, groupId, '本机已被移出隐私群')
    traffic().refreshGroupSubs()
    return 'removed'
  }

  async function checkOnce(key: string, groupId: string, keyEpoch: number): Promise<void> {
    let outcome: KickCheck = 'failed'
    try {
      outcome = await detectPrivacyKicked(groupId, keyEpoch)
    } catch (error) {
      console.warn('[privacy] membership check failed:', messageOf(error))
    }
    if (outcome === 'failed') privacyKickChecks.set(key, serverTimeNow())
    else if (outcome === 'active') privacyKickChecks.set(key, SETTLED)
    else privacyKickChecks.delete(key)
  }

  async function dropIfDissolved(self: DeviceSession, groupId: string): Promise<boolean> {
    const member = await memberOf(groupId)
    const row = groups.getMyGroup(groupId)
    if (!member || !row) return false
    const isCurrent = () => engine.sameAccount(self) && groups.getMyGroup(groupId) === row
    const group = await privacyGateway.getPrivacyGroup(groupId).catch(() => null)
    if (!isCurrent() || !group?.dissolved) return false
    const wasMember = await wasPrivacyMemberAtDissolution(
      row.role,
      () => ports.gk.loadGk(self.did, groupId),
      (signPub) => privacyGateway.checkPrivacyMember(groupId, signPub),
    )
    if (wasMember === undefined || !isCurrent()) return false
    if (wasMember) groups.setGroupDissolved(groupId, true)
    const reason = wasMember ? '隐私群已解散' : '本机已被移出隐私群'
    dropOnceRead(member, reason, true)
    return true
  }

  /** Whether it has ended. */
  const cleanupIfPrivacyGroupDissolved = (self: DeviceSession, groupId: string): Promise<boolean> =>
    privacyDissolution(`${didKey(self.did)}/${self.deviceId}/${groupId}`, () =>
      dropIfDissolved(self, groupId),
    )

  /** Those of the account's groups in which it has an identity that can be read. */
  async function* privacyMemberships(self: DeviceSession): AsyncGenerator<PrivacyMember> {
    for (const { groupId } of groups.allMyGroups()) {
      const member = await memberOf(groupId).catch(() => undefined)
      if (!engine.sameAccount(self)) return
      if (member) yield member
    }
  }

  async function reconcile(member: PrivacyMember): Promise<void> {
    const { self, groupId, signPub } = member
    if (await cleanupIfPrivacyGroupDissolved(self, groupId)) return
    const row = groups.getMyGroup(groupId)
    if (!row || row.role === 'owner' || !(await isStill(member))) return
    if ((await ports.gk.getGroupOwnerAnon(self.did, groupId)) === signPub) return
    const isActive = await isMember(member).catch(() => undefined)
    if (isActive === undefined || !(await isStill(member))) return
    if (groups.getMyGroup(groupId) !== row) return
    if (isActive) groups.setGroupEnding(groupId, false)
    else dropOnceRead(member, '对账:本机已不在隐私群')
  }

  return {
    /** For a message that does not open. However many there are, the store is asked once by epoch. */
    async detectPrivacyKickedOnce(groupId: string, keyEpoch: number): Promise<void> {
      const member = await memberOf(groupId)
      if (!member || isOwner(groupId)) return
      const key = `${didKey(member.self.did)}:${groupId}:${member.signPub}:${keyEpoch}`
      const known = privacyKickChecks.get(key)
      if (typeof known === 'object') return known
      const age = known === undefined ? Number.POSITIVE_INFINITY : serverTimeNow() - known
      if (known === SETTLED || Math.abs(age) < GROUP_KEY_RECOVERY_RETRY_MS) return
      makeRoom(privacyKickChecks, MAX_KICK_CHECKS)
      const check = checkOnce(key, groupId, keyEpoch)
      privacyKickChecks.set(key, check)
      await check
    },

    async sweepDissolvedPrivacyGroups(): Promise<void> {
      const self = engine.session()
      if (!self) return
      for await (const { groupId } of privacyMemberships(self)) {
        await cleanupIfPrivacyGroupDissolved(self, groupId)
      }
    },

    /** Finds what was missed while this device was away. */
    async checkPrivacyMembership(self: DeviceSession): Promise<void> {
      for await (const member of privacyMemberships(self)) await reconcile(member)
      if (engine.sameAccount(self)) traffic().refreshGroupSubs()
    },

    /** Removes somebody from an own group, and gives the others a key that they cannot have. */
    async kickAndRotatePrivacyGroup(groupId: string, targetSignPubHex: string): Promise<void> {
      if (!engine.session() || !engine.transport()) throw new Error('relay-service 未启动')
      if (!isOwner(groupId)) throw new Error('仅群主可移出隐私群成员')
      const member = await memberOf(groupId)
      if (!member) throw new Error('本地无该隐私群匿名身份(gk),无法移出成员')
      const { self, gk } = member
      const target = bytesToHex(hexToBytes(targetSignPubHex))
      // If the program dies after the store's answer, the next sync still gives out a new key.
      await debts.noteRemoval(self.did, groupId, target)
      try {
        const answer = await privacyGateway.removePrivacyMember(groupId, hexToBytes(target), gk)
        debts.noteGone(groupId, target, answer.updatedEpoch)
      } catch (error) {
        // The store may have done it all the same, and then the others need a new key.
        distributePrivacyGroupKey(groupId).catch(() => {})
        throw error
      }
      if (!(await isStill(member))) return
      const { removed } = await debts.read(self.did, groupId)
      // The epoch that the removal began gets no key: another own device may remove them at the same
      // moment, and of two keys for one epoch, members have only one.
      const notes = [...removed].filter(([key]) => key === target)
      await rekey(member, notes).catch((failure) =>
        console.warn('[privacy] key after a removal:', messageOf(failure)),
      )
      // Where that failed, the note is still there, and this replaces the key.
      await distributePrivacyGroupKey(groupId, undefined, true)
      void announcements.resealAnnouncementIfNeeded(self.did, groupId, true).catch(() => {})
      const what = `group=${groupId.slice(0, 8)} target=${target.slice(0, 8)}`
      console.log(`[relay-service] ✓ 隐私群踢人+轮换 ${what}`)
    },
  }
}
