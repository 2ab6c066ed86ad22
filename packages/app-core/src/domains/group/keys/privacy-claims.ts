import type { PrivacyRosterMember } from '../../../gateways/index.ts'
import { bytesToHex, hexToBytes, messageOf } from '../../../lib/index.ts'
import { decodeKeyUpdate, type KeyUpdate, type Message } from '../../../lib/proto/index.ts'
import type { GroupKey } from '../membership.ts'
import type { GroupKeyPorts } from './ports.ts'
import type { PrivacyKeys } from './privacy-keys.ts'
import type { PrivacyMember, PrivacyMemberships } from './privacy-member.ts'
import type { createPrivacyRequests } from './privacy-requests.ts'

const KEY_BYTES = 32

export function readKeyUpdate({ messageContent }: Message): KeyUpdate | undefined {
  try {
    return decodeKeyUpdate(messageContent)
  } catch {
    return undefined
  }
}

/** Who sealed an update, by signing key. */
interface Signer {
  readonly signPub: string
  readonly isOwner: boolean
}

/** Takes the keys that a privacy group's owner, or another member, has sealed to this account. */
export function createPrivacyClaims(
  ports: GroupKeyPorts,
  { isStill, memberOf, markStep }: PrivacyMemberships,
  { followJoins }: Pick<PrivacyKeys, 'followJoins'>,
  { mayAnswerPrivacyKeyReq }: ReturnType<typeof createPrivacyRequests>,
) {
  const {
    engine,
    privacyGateway,
    groups,
    keyring,
    announcements,
    groupState,
    timeline,
    wire,
    traffic,
  } = ports
  /** By own signing key: how far an answer may lead that came to a device without any key. */
  const answeredUpTo = new Map<string, number>()

  /** By the roster that was read last. */
  const activeIn = ({ groupId, gk }: PrivacyMember) =>
    privacyGateway.cachedPrivacyRoster(groupId, gk).filter((row) => row.status === 'active')

  /** 'wait' where nobody can be asked now. */
  async function signerOf(
    member: PrivacyMember,
    prefix: string,
  ): Promise<Signer | 'wait' | undefined> {
    const { self, groupId, gk, signPub } = member
    const find = () => {
      const active = activeIn(member)
      const signer = active.find((row) => row.signPub.startsWith(prefix))
      return { signer, own: active.find((row) => row.signPub === signPub) }
    }
    let { signer, own } = find()
    if (!signer || !own) {
      try {
        await privacyGateway.getPrivacyRoster(groupId, gk)
      } catch (error) {
        const what = 'roster read to authenticate a member seal failed:'
        console.warn(`[privacy] ${what}`, messageOf(error))
        return 'wait'
      }
      if (!engine.sameAccount(self)) return
      ;({ signer, own } = find())
    }
    return signer && own && { signPub: signer.signPub, isOwner: false }
  }

  /**
   * Anybody in the group could seal another key to each of the others, and the newest one is written
   * with. So a member's word counts only for an epoch that the group has reached, and only while they
   * are one. Whoever has a key gets the next one by following the joins, or from the owner. From members
   * they take what they have asked for, and a newer key only to read with: few members answer, so that no
   * second one confirms it. Fails where the store cannot be asked.
   */
  async function useOf(
    member: PrivacyMember,
    { signPub }: Signer,
    epoch: number,
    givenAt: number,
  ): Promise<'keep' | 'lend' | undefined> {
    const { self, groupId } = member
    const read = () => keyring.readGroupKeys(self.did, groupId)
    const row = await privacyGateway.checkPrivacyMember(groupId, hexToBytes(signPub))
    if (!row.exists || row.status !== 'active' || epoch > row.keyEpoch) return
    const newest = (await read()).at(-1)
    if (!newest) answeredUpTo.set(member.signPub, row.keyEpoch)
    if (!newest || signPub === member.signPub) return 'keep'
    const hasAsked = mayAnswerPrivacyKeyReq(groupId, givenAt)
    if (epoch < newest.epoch) return hasAsked ? 'keep' : undefined
    await followJoins(member, epoch)
    if ((await read()).some((key) => key.epoch === epoch)) return
    if (epoch <= (answeredUpTo.get(member.signPub) ?? 0)) return 'keep'
    return hasAsked ? 'lend' : undefined
  }

  /** Whoever has just joined has not read it yet. Nothing where that fails. */
  async function rosterOf({ groupId, gk }: PrivacyMember): Promise<readonly PrivacyRosterMember[]> {
    const seen = privacyGateway.cachedPrivacyRoster(groupId, gk)
    if (seen.length > 0) return seen
    return (
      (await privacyGateway.getPrivacyRoster(groupId, gk).catch(() => undefined))?.members ?? []
    )
  }

  /** Whatever waited for the key can go on. */
  async function keep(
    member: PrivacyMember,
    { isOwner }: Signer,
    { epoch, key }: GroupKey,
    givenAt: number | undefined,
  ): Promise<void> {
    const { self, groupId } = member
    if (isOwner) await keyring.putOwnersGroupKey(self.did, groupId, { epoch, key }, givenAt)
    else await keyring.putGroupKeys(self.did, groupId, [{ epoch, key }])
    groupState.clearKeyRecovery(groupId)
    const roster = await rosterOf(member)
    const lastJoin = Math.max(1, ...roster.map(({ joinedEpoch }) => joinedEpoch))
    const own = roster.find((row) => row.signPub === member.signPub)
    // Somebody else may have come since, whose key follows from the own first one.
    const isFirst = epoch === own?.joinedEpoch
    if (roster.length > 0 && (epoch >= lastJoin || isFirst)) await markStep(self, groupId, epoch)
    groups.setGroupRecovering(groupId, false)
    void timeline
      .flushOutboxForGroup(groupId)
      .catch((error: unknown) => console.warn('[privacy] waiting texts:', messageOf(error)))
    const group = groupId.slice(0, 8)
    console.log(`[relay-service] ✓ 隐私群封钥认领 group=${group} epoch=${epoch}`)
  }

  /** Somebody else gets a newer key, as newcomers do. Anybody can say so: only a member's word counts. */
  async function noteNewerKey(
    member: PrivacyMember,
    message: Message,
    { keyEpoch }: KeyUpdate,
    signer: string | undefined,
  ): Promise<void> {
    const { self, groupId, gk } = member
    const newest = (await keyring.readGroupKeys(self.did, groupId)).at(-1)
    if (!signer || !newest || keyEpoch <= newest.epoch) return
    const { status } = wire.claimKeyUpdate(message, gk.box, hexToBytes(signer))
    if (status !== 'not-recipient') return
    await followJoins(member, keyEpoch).catch((error: unknown) =>
      console.warn('[privacy] newcomer not followed:', messageOf(error)),
    )
  }

  return {
    /** 'wait' where nobody can tell yet whether its sender may give out keys. */
    async claimPrivacyKeyUpdate(message: Message, repull: boolean): Promise<'wait' | undefined> {
      const update = readKeyUpdate(message)
      const groupId = bytesToHex(update?.groupId ?? new Uint8Array())
      if (!update || !groups.getMyGroup(groupId)) return
      const member = await memberOf(groupId)
      const ownerAnon = member && (await ports.gk.getGroupOwnerAnon(member.self.did, groupId))
      if (!member || !ownerAnon) return
      const { self, gk, signPub } = member
      const boxPub = bytesToHex(gk.box.publicKey)
      const prefix = bytesToHex(message.messageId?.senderDeviceId ?? new Uint8Array())
      const isOwners = ownerAnon.startsWith(prefix)
      if (!update.entries.some((entry) => bytesToHex(entry.boxPub) === boxPub)) {
        const known = activeIn(member).find((row) => row.signPub.startsWith(prefix))
        await noteNewerKey(member, message, update, isOwners ? ownerAnon : known?.signPub)
        return
      }
      const { keyEpoch: epoch } = update
      const held = (await keyring.readGroupKeys(self.did, groupId)).find(
        (key) => key.epoch === epoch,
      )
      if (held && !isOwners) return

      const signer = isOwners
        ? { signPub: ownerAnon, isOwner: true }
        : await signerOf(member, prefix)
      if (signer === 'wait') return 'wait'
      if (!signer) return
      const claim = wire.claimKeyUpdate(message, gk.box, hexToBytes(signer.signPub))
      if (claim.status !== 'ok' || claim.key.length !== KEY_BYTES) return
      if (held && bytesToHex(held.key) === bytesToHex(claim.key)) return
      const own = activeIn(member).find((row) => row.signPub === signPub)
      if (own && epoch < own.joinedEpoch) return
      const entry = { epoch, key: claim.key }
      let use: 'keep' | 'lend' | undefined = 'keep'
      try {
        const givenAt = message.serverTimestamp || message.timestamp
        if (!signer.isOwner) use = await useOf(member, signer, epoch, givenAt)
      } catch (error) {
        console.warn('[privacy] membership check of a member seal failed:', messageOf(error))
        return 'wait'
      }
      if (!use || !(await isStill(member))) return

      if (use === 'lend') await keyring.lendGroupKey(self.did, groupId, entry, signer.signPub)
      else await keep(member, signer, entry, message.serverTimestamp)
      if (repull)
        void traffic()
          .pullGroup(groupId)
          .catch(() => {})
    },

    /** What opens the announcement for somebody who came after it was sealed. */
    async takePrivacyAnnouncementKey(groupId: string, { epoch, key }: GroupKey): Promise<void> {
      const self = engine.session()
      if (!self || !groups.getMyGroup(groupId)) return
      const isTaken = await announcements.acceptAnnouncementKey(self.did, groupId, epoch, key)
      const { hasEnc, plain } = announcements.getAnnouncement(groupId)
      if (isTaken && engine.sameAccount(self) && hasEnc && !plain) {
        await announcements.refreshAnnouncement(self.did, groupId, true)
      }
    },
  }
}
