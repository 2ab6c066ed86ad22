import type { GroupKind } from '../membership.ts'
import { createGroupKeyDist } from './acceptance.ts'
import { createKeyDistribution } from './distribution.ts'
import { createJoinNotices } from './join-notices.ts'
import { createKeyDebts } from './key-debts.ts'
import { createKeyExchange } from './key-exchange.ts'
import { createKeyRequests } from './key-requests.ts'
import { createNewcomerWatch } from './newcomers.ts'
import type { GroupKeyPorts } from './ports.ts'
import { createPrivacyClaims } from './privacy-claims.ts'
import { createPrivacyKeys } from './privacy-keys.ts'
import { createPrivacyMemberships } from './privacy-member.ts'
import { createPrivacyMembershipChecks } from './privacy-membership.ts'
import { createPrivacyRequests } from './privacy-requests.ts'
import { createKeyRecovery } from './recovery.ts'
import { createRemovalGuard } from './removal-guard.ts'
import { createKeyServing } from './serving.ts'

export type GroupKeys = ReturnType<typeof createGroupKeys>

/** How the keys of the account's groups come to be, and get to their members. */
export function createGroupKeys(ports: GroupKeyPorts) {
  const { engine } = ports
  const debts = createKeyDebts(engine)
  const requests = createKeyRequests(engine)

  const serving = createKeyServing(ports)
  const distribution = createKeyDistribution(ports, debts, serving)
  const notices = createJoinNotices(ports, serving)
  const exchange = createKeyExchange(ports, debts, serving, distribution, notices)
  const acceptance = createGroupKeyDist(ports, requests, exchange, distribution)

  const memberships = createPrivacyMemberships(ports, debts)
  const privacyKeys = createPrivacyKeys(ports, debts, memberships)
  const recovery = createKeyRecovery(ports, requests, exchange, distribution, privacyKeys)
  const privacyRequests = createPrivacyRequests(ports, memberships, privacyKeys)
  const claims = createPrivacyClaims(ports, memberships, privacyKeys, privacyRequests)
  const checks = createPrivacyMembershipChecks(ports, debts, memberships, privacyKeys)
  const { shutOutRemoved, noteOwnRemoval } = createRemovalGuard(
    ports,
    debts,
    distribution,
    memberships,
    privacyKeys,
  )
  const { awaitNewcomers, awaitNewcomersBriefly, ...newcomers } = createNewcomerWatch(
    ports,
    debts,
    distribution,
    memberships,
    privacyKeys,
    privacyRequests,
  )

  return {
    noteOwnRemoval,
    ...newcomers,

    /**
     * To be called before anything is sealed for the group: newcomers can then read it, and whoever was
     * removed cannot. Fails while the key for that cannot be made. `isBrief` where somebody waits for it:
     * a key that takes too long to come is not waited for then.
     */
    async awaitSafeKey(groupId: string, kind: GroupKind, isBrief = false): Promise<void> {
      await (isBrief ? awaitNewcomersBriefly : awaitNewcomers)(groupId, kind)
      await shutOutRemoved(groupId, kind) // last: somebody may be removed during a long wait
    },

    // Normal groups: what their owners call, then what comes from others, then what is missing.
    oweGroupKeys: distribution.oweGroupKeys,
    noteMemberRemoval: distribution.noteMemberRemoval,
    distributeGroupKey: distribution.distributeGroupKey,
    rotateGroupKeyAfterKick: distribution.rotateGroupKeyAfterKick,
    forgetLaterDebts(): void {
      distribution.forgetLaterDebts()
      privacyKeys.forgetLaterKeys()
    },
    serveGroupKey: exchange.serveGroupKey,
    onGroupKeyReq: exchange.onGroupKeyReq,
    noteOwnNotice: notices.noteOwnNotice,
    ingestGroupKey: acceptance.ingestGroupKey,
    async onGroupJoined(groupId: string, ownerDid?: string): Promise<void> {
      // Whoever comes back may still hold the keys of an earlier stay, and nothing is sealed with these.
      newcomers.noteArrival(groupId)
      await acceptance.onGroupJoined(groupId, ownerDid)
    },
    recoverMissingGroupKey: recovery.recoverMissingGroupKey,
    recoverRestoredGroupKeys: recovery.recoverRestoredGroupKeys,

    // Privacy groups.
    distributePrivacyGroupKey: privacyKeys.distributePrivacyGroupKey,
    claimPrivacyKeyUpdate: claims.claimPrivacyKeyUpdate,
    takePrivacyAnnouncementKey: claims.takePrivacyAnnouncementKey,
    sendPrivacyKeyReq: privacyRequests.sendPrivacyKeyReq,
    repeatPrivacyKeyReq: privacyRequests.repeatPrivacyKeyReq,
    maybeSendPrivacyKeyReq: privacyRequests.maybeSendPrivacyKeyReq,
    answerPrivacyKeyReq: privacyRequests.answerPrivacyKeyReq,
    notePrivacyKeyUpdateSeen: privacyRequests.notePrivacyKeyUpdateSeen,
    ownerRekeyPrivacyIfMissing: privacyRequests.ownerRekeyPrivacyIfMissing,
    detectPrivacyKickedOnce: checks.detectPrivacyKickedOnce,
    sweepDissolvedPrivacyGroups: checks.sweepDissolvedPrivacyGroups,
    checkPrivacyMembership: checks.checkPrivacyMembership,
    kickAndRotatePrivacyGroup: checks.kickAndRotatePrivacyGroup,

    /** Notes from which epoch on this device's keys of a privacy group follow each other. */
    async markPrivacyKeyStep(groupId: string, epoch: number): Promise<void> {
      const self = engine.session()
      if (self) await memberships.markStep(self, groupId, epoch)
    },
  }
}
