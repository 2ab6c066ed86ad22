import { newGroupKey } from '../../../crypto/index.ts'
import { bytesToHex, createKeyedQueue, groupAddr, hexToBytes } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { GroupKey, PrivacyGroupIdentity } from '../membership.ts'
import { privacyKeyStepKey } from '../privacy-key-step.ts'
import type { PrivacySend } from '../traffic/index.ts'
import type { KeyDebtBook, NotedMember } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'

/** The account in one of its privacy groups, as whoever works for it started out. */
export interface PrivacyMember {
  readonly self: DeviceSession
  readonly groupId: string
  readonly gk: PrivacyGroupIdentity
  /** The signing key, in hex. */
  readonly signPub: string
}

export type PrivacyMemberships = ReturnType<typeof createPrivacyMemberships>

/** What the account can do as a member of its privacy groups, and as the owner of its own. */
export function createPrivacyMemberships(ports: GroupKeyPorts, debts: KeyDebtBook) {
  const { engine, privacyGateway, groups, keyring, traffic } = ports
  const { chatKv } = engine
  const replacing = createKeyedQueue()

  const isStill = ({ self, groupId, signPub }: PrivacyMember): Promise<boolean> =>
    traffic().privacyIdentityMatches(self, groupId, signPub)

  const markStep = (self: DeviceSession, groupId: string, epoch: number): Promise<void> =>
    chatKv().set(privacyKeyStepKey(self.did, groupId), epoch)

  /** Nobody who is gone can derive it, and everybody who is there is owed it. */
  async function keepFreshKey(
    { self, groupId }: PrivacyMember,
    epoch: number,
    removals: readonly NotedMember[] = [],
  ): Promise<GroupKey> {
    const fresh = { epoch, key: newGroupKey() }
    await keyring.putGroupKeys(self.did, groupId, [fresh])
    await markStep(self, groupId, epoch)
    await debts.keyReplaced(self.did, groupId, removals)
    return fresh
  }

  return {
    isStill,
    markStep,
    keepFreshKey,

    isOwner: (groupId: string): boolean => groups.getMyGroup(groupId)?.role === 'owner',

    /** Undefined where the account has no identity in the group. Fails where it cannot be read. */
    async memberOf(groupId: string): Promise<PrivacyMember | undefined> {
      const self = engine.session()
      const gk = self ? await ports.gk.loadGk(self.did, groupId) : undefined
      if (self && gk) return { self, groupId, gk, signPub: bytesToHex(gk.sign.publicKey) }
    },

    /** Since when this device's keys follow from each other; undefined where none is known to. */
    async alignedFrom({ self, groupId }: PrivacyMember): Promise<number | undefined> {
      const stored = await chatKv().get(privacyKeyStepKey(self.did, groupId))
      if (stored === true) return 1
      return typeof stored === 'number' ? stored : undefined
    },

    forgetStep: (did: string, groupId: string): Promise<void> =>
      chatKv().remove(privacyKeyStepKey(did, groupId)),

    /** The place of the next message. Undefined where the account may not send it any more. */
    async nextSend(member: PrivacyMember): Promise<PrivacySend | undefined> {
      const { groupId, gk, signPub } = member
      const seq = await engine.nextSeq(signPub)
      const ts = engine.serverTimeNow()
      const hlc = await engine.advanceSendHlc(bytesToHex(groupAddr(hexToBytes(groupId))), ts)
      if (!(await isStill(member))) return
      const transport = engine.transport()
      return transport ? { transport, gk, groupId, seq, hlc, ts } : undefined
    },

    /**
     * Replaces the group's key, whatever it is. Of two who want it for the same removals, the second
     * gets what the first has made. Undefined where another device was faster, or where the account
     * has changed meanwhile.
     */
    rekey: (
      member: PrivacyMember,
      removals: readonly NotedMember[] = [],
    ): Promise<GroupKey | undefined> =>
      replacing(`${member.signPub}/${member.groupId}`, async () => {
        const { self, groupId, gk } = member
        if (removals.length > 0 && !(await debts.hasOpen(self.did, groupId, removals))) {
          return (await keyring.readGroupKeys(self.did, groupId)).at(-1)
        }
        const { keyEpoch } = await privacyGateway.checkPrivacyMember(groupId, gk.sign.publicKey)
        if (!(await isStill(member))) return
        const { updatedEpoch } = await privacyGateway.rekeyPrivacyGroup(groupId, keyEpoch, gk)
        if (updatedEpoch > keyEpoch && (await isStill(member))) {
          return keepFreshKey(member, updatedEpoch, removals)
        }
      }),
  }
}
