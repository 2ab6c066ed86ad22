import { AppCoreError, bytesToHex, didKey, messageOf } from '../../../../lib/index.ts'
import { privacyKeyStepKey } from '../../privacy-key-step.ts'
import { privacyAdmissionId } from '../../records/index.ts'
import { holdAccount } from '../account.ts'
import { inBackground } from '../background.ts'
import { removeGroupConversation } from '../conversations.ts'
import { confirmGroupExit } from '../group-exit.ts'
import type { PrivacyMembershipReads } from './membership.ts'
import type { PrivacyGroupPorts } from './ports.ts'

export type PrivacyExits = ReturnType<typeof createPrivacyExits>

/** How the account leaves its privacy groups, on all of its devices. */
export function createPrivacyExits(
  ports: PrivacyGroupPorts,
  { amIStillMember }: PrivacyMembershipReads,
) {
  const { gateway, privacyLeaves } = ports

  async function clearAll(steps: readonly [string, () => Promise<unknown>][]): Promise<void> {
    for (const [what, clear] of steps) {
      try {
        await clear()
      } catch (error) {
        const failure = `clearing local ${what} failed (continuing):`
        console.warn(`[privacyGroup] ${failure}`, messageOf(error))
      }
    }
  }

  /** The conversation stays, and with it what was said. Never fails. */
  async function forgetPrivacyStay(selfDid: string, groupId: string): Promise<void> {
    ports.removeMyGroup(groupId)
    ports.clearMySignPub(selfDid, groupId)
    // Where the program dies before that, the next start finds out by the identity that it has left.
    await ports.whenWritten()
    await clearAll([
      ['gk', () => ports.clearGk(selfDid, groupId)],
      ['key ring', () => ports.clearGroupKeyRing(selfDid, groupId)],
      ['key derivation marker', () => ports.kvRemove(privacyKeyStepKey(selfDid, groupId))],
    ])
  }

  /** The group goes from this device with all that was said in it. Never fails. */
  async function cleanupLocalPrivacyGroup(selfDid: string, groupId: string): Promise<void> {
    removeGroupConversation(ports, groupId) // first, because `whenWritten` tells of the membership
    await forgetPrivacyStay(selfDid, groupId)
    await clearAll([
      ['announcement', () => ports.clearAnnouncement(selfDid, groupId)],
      ['group note', () => ports.clearGroupNote(selfDid, groupId)],
    ])
  }

  /** Tells the account's other devices which privacy groups it has left. */
  const flushPrivacyLeaves = (did: string): Promise<void> =>
    privacyLeaves.flush(did, ports.notifyPrivacyLeave).catch((error) => {
      const what = 'Retaining pending privacy leave for retry:'
      console.warn(`[group-exit] ${what}`, messageOf(error))
    })

  async function ownIdentity(selfDid: string, groupId: string) {
    const checkAccount = holdAccount(ports, selfDid)
    const gk = await ports.loadGk(selfDid, groupId)
    checkAccount()
    if (gk) return { gk, checkAccount }
    throw new AppCoreError('ERR_PRIVACY_IDENTITY_UNAVAILABLE', 'the account has none there')
  }

  /**
   * The account was removed, has come back on another device, and left there. This one had kept what
   * was said before the removal, and hears only of the end.
   */
  async function hasEndedUnheard(
    selfDid: string,
    groupId: string,
    admissionId: string,
  ): Promise<boolean> {
    if (ports.conversationKind(groupId) !== 'privacy') return false
    if ((await privacyLeaves.admissions(selfDid, groupId)).includes(admissionId)) return false
    const gk = await ports.loadGk(selfDid, groupId)
    if (!gk) return true
    // Without the group, a join is under way.
    return ports.getMyGroup(groupId) !== undefined && !(await amIStillMember(groupId, gk))
  }

  return {
    cleanupLocalPrivacyGroup,
    forgetPrivacyStay,

    /** Those that wait. Never fails: they are sent another time. */
    flushPrivacyLeaves,

    async leavePrivacyGroupFlow(selfDid: string, groupId: string): Promise<void> {
      const { gk, checkAccount } = await ownIdentity(selfDid, groupId)
      await confirmGroupExit(
        () => gateway.leavePrivacyGroup(groupId, gk),
        async () =>
          (await gateway.checkPrivacyMember(groupId, gk.sign.publicKey)).status === 'left',
      )
      checkAccount()
      await privacyLeaves.enqueue(selfDid, groupId, privacyAdmissionId(gk))
      checkAccount()
      inBackground('privacyGroup', () => flushPrivacyLeaves(selfDid))
      await cleanupLocalPrivacyGroup(selfDid, groupId)
    },

    /** The others learn of it from the store. */
    async dissolvePrivacyGroupFlow(selfDid: string, groupId: string): Promise<void> {
      const { gk, checkAccount } = await ownIdentity(selfDid, groupId)
      await confirmGroupExit(
        () => gateway.dissolvePrivacyGroup(groupId, gk),
        async () => {
          const group = await gateway.getPrivacyGroup(groupId)
          return Boolean(group?.dissolved && group.ownerAnon === bytesToHex(gk.sign.publicKey))
        },
      )
      checkAccount()
      await cleanupLocalPrivacyGroup(selfDid, groupId)
    },

    /** Another device of the account has left, perhaps before the account joined again. */
    async applyPrivacyLeave(selfDid: string, groupId: string, admissionId: string): Promise<void> {
      const { loggedIn, did, gen } = ports.authSnapshot()
      if (!loggedIn || didKey(did) !== didKey(selfDid)) return
      const row = ports.getMyGroup(groupId)
      const hasEnded =
        (await ports.matchesPrivacyAdmission(selfDid, groupId, admissionId)) ||
        (await hasEndedUnheard(selfDid, groupId, admissionId))
      if (!hasEnded) return
      if (ports.authSnapshot().gen !== gen || ports.getMyGroup(groupId) !== row) return
      await cleanupLocalPrivacyGroup(selfDid, groupId)
    },
  }
}
