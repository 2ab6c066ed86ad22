import { anonVerifyCanonical, genGk, newGroupKey, sealMyGk } from '../../../../crypto/index.ts'
import { privacyCanon } from '../../../../gateways/index.ts'
import {
  b64ToBytes,
  bytesToHex,
  encodePrivacyInvite,
  hexToBytes,
  messageOf,
  type PrivacyInvite,
  parsePrivacyInvite,
  sleep,
} from '../../../../lib/index.ts'
import type { PrivacyGroupIdentity } from '../../membership.ts'
import { pendingGroupWork } from '../../pending-group-work.ts'
import { privacyKeyStepKey } from '../../privacy-key-step.ts'
import { holdAccount } from '../account.ts'
import { isInviteInvalidError } from '../invites/invite-join.ts'
import { checkInviteKind } from '../invites/invite-kind.ts'
import { MEMBER_CAP, newGroupId } from '../new-group-id.ts'
import type { PrivacyExits } from './exits.ts'
import type { PrivacyMembershipReads } from './membership.ts'
import type { PrivacyGroupPorts } from './ports.ts'

export interface EnteredGroup {
  readonly groupId: string
  readonly convId: string
}

export const NAMELESS = '隐私群'
/** The only notice that members of a privacy group see. */
export const CREATION_NOTICE = '隐私群已创建 · 成员身份互相隐藏'

const FIRST_EPOCH = 1
const FIRST_INVITE = 1
/** Whoever joins again waits that long for what was said before. */
const LAST_WORDS_MS = 5_000
const LOOK_MS = 100

/**
 * Whoever the link names as the owner is believed from then on, so the invite must be theirs. The
 * name is nobody's word.
 */
function isSigned({ gid, ver, expiry, ownerSig, ownerAnon }: PrivacyInvite): boolean {
  try {
    const signed = privacyCanon.invite(gid, ver, expiry)
    return anonVerifyCanonical(hexToBytes(ownerAnon), signed, b64ToBytes(ownerSig))
  } catch {
    return false
  }
}

/** How the account gets into privacy groups: by its own, and by the links of others. */
export function createPrivacyEntry(
  ports: PrivacyGroupPorts,
  { amIStillMember }: PrivacyMembershipReads,
  { cleanupLocalPrivacyGroup, forgetPrivacyStay }: PrivacyExits,
) {
  const { gateway } = ports
  const joiningFlights = pendingGroupWork<string, EnteredGroup>()

  /** For the account's other devices, which become the same member. */
  async function writeIndex(
    selfDid: string,
    groupId: string,
    gk: PrivacyGroupIdentity,
    ownerAnon: Uint8Array,
    checkAccount: () => void,
  ): Promise<void> {
    const pdk = await ports.loadRemarkPdk(selfDid)
    checkAccount()
    if (!pdk) {
      const group = `group=${groupId.slice(0, 8)}`
      console.warn(`[privacyGroup] 无备注 PDK → 跳过 my_gk_enc(该群换机恢复需重进)${group}`)
    }
    const myGkEnc = pdk ? sealMyGk(pdk, gk, ownerAnon, groupId) : undefined
    await gateway.upsertMyPrivacyGroupRef({ groupId, gk, myGkEnc })
    checkAccount()
  }

  function buildPrivacyInviteLink(
    gk: PrivacyGroupIdentity,
    groupId: string,
    name: string,
    ver = FIRST_INVITE,
    expiryMs = 0,
  ): string {
    const { expiry, ownerSig } = gateway.makeInviteToken(gk, groupId, ver, expiryMs)
    const ownerAnon = bytesToHex(gk.sign.publicKey)
    return encodePrivacyInvite({ gid: groupId, ver, expiry, ownerSig, ownerAnon, name })
  }

  /** Another one than that of an earlier stay, which may still be on its way out. */
  const openChat = (groupId: string, name: string): string =>
    ports.addGroupConversation(groupId, name || NAMELESS, 'privacy', ports.serverTimeNow())

  /** The account is in the group already, perhaps since a join that was cut off. */
  async function enterAgain(
    selfDid: string,
    invite: PrivacyInvite,
    gk: PrivacyGroupIdentity,
    checkAccount: () => void,
  ): Promise<EnteredGroup> {
    const { gid: groupId, name } = invite
    const ownerAnon = (await ports.getGroupOwnerAnon(selfDid, groupId)) ?? invite.ownerAnon
    const known = ports.getMyGroup(groupId)
    if (!known) await writeIndex(selfDid, groupId, gk, hexToBytes(ownerAnon), checkAccount)
    checkAccount()
    const isOwner = ownerAnon === bytesToHex(gk.sign.publicKey)
    ports.upsertMyGroup(known ?? { groupId, role: isOwner ? 'owner' : 'member', joinedAt: 0 })
    return { groupId, convId: openChat(groupId, name) }
  }

  async function enter(
    selfDid: string,
    { gid: groupId, ver, expiry, ownerSig, ownerAnon, name }: PrivacyInvite,
    checkAccount: () => void,
  ): Promise<EnteredGroup> {
    const gk = genGk()
    await ports.putGk(selfDid, groupId, gk)
    await ports.putGroupOwnerAnon(selfDid, groupId, ownerAnon)
    try {
      await gateway.registerAnonMember(groupId, gk, { ver, expiry, ownerSig })
    } catch (error) {
      // Otherwise the identity may be a member's: the next attempt asks.
      if (isInviteInvalidError(error)) await ports.clearGk(selfDid, groupId)
      throw error
    }
    checkAccount()
    await writeIndex(selfDid, groupId, gk, hexToBytes(ownerAnon), checkAccount)
    await ports.hydrateMySignPub(selfDid, groupId)
    checkAccount()
    ports.setGroupDissolved(groupId, false)
    ports.upsertMyGroup({ groupId, role: 'member', joinedAt: ports.serverTimeNow() })
    const convId = openChat(groupId, name)
    ports.appendSystemMessage(convId, CREATION_NOTICE)
    return { groupId, convId }
  }

  /** What can be told of a membership is told by the store, unless the account is surely in. */
  async function isMember(groupId: string, gk: PrivacyGroupIdentity): Promise<boolean> {
    try {
      return await amIStillMember(groupId, gk)
    } catch (error) {
      if (ports.getMyGroup(groupId)) return true
      throw error
    }
  }

  /** What is yet to come from before a removal opens only with the keys of that stay. */
  async function awaitLastWords(groupId: string, checkAccount: () => void): Promise<void> {
    const begunAt = performance.now()
    const isRead = () => ports.isRead(groupId, () => {})
    while (!isRead() && performance.now() - begunAt < LAST_WORDS_MS) {
      await sleep(LOOK_MS)
      checkAccount()
    }
  }

  /**
   * The account is out, which nobody has told this device. What was said goes only if the user has left
   * on another one. False where that has brought the account back meanwhile.
   */
  async function endStay(
    selfDid: string,
    groupId: string,
    gk: PrivacyGroupIdentity,
    checkAccount: () => void,
  ): Promise<boolean> {
    const row = ports.getMyGroup(groupId)
    const { status } = await gateway.checkPrivacyMember(groupId, gk.sign.publicKey)
    checkAccount()
    if (status !== 'left') await awaitLastWords(groupId, checkAccount)
    if (ports.getMyGroup(groupId) !== row) return false
    await (status === 'left' ? cleanupLocalPrivacyGroup : forgetPrivacyStay)(selfDid, groupId)
    return true
  }

  async function join(selfDid: string, invite: PrivacyInvite): Promise<EnteredGroup> {
    const { gid: groupId } = invite
    const checkAccount = holdAccount(ports, selfDid)
    await checkInviteKind(ports, selfDid, groupId, 'privacy')
    const gk = await ports.loadGk(selfDid, groupId)
    if (gk) {
      const isStill = await isMember(groupId, gk)
      checkAccount()
      if (isStill) return enterAgain(selfDid, invite, gk, checkAccount)
      // Where only a join has failed, what was said during an earlier stay is kept.
      const isEntered = ports.getMyGroup(groupId) !== undefined
      if (isEntered && !(await endStay(selfDid, groupId, gk, checkAccount))) {
        return join(selfDid, invite)
      }
    }
    // A program that died as it forgot an earlier stay may have its keys, but no identity any more.
    await ports.clearGroupKeyRing(selfDid, groupId)
    checkAccount()
    return enter(selfDid, invite, checkAccount)
  }

  return {
    buildPrivacyInviteLink,

    /** Once the store has the group, whatever fails leaves it there. */
    async createPrivacyGroup(
      selfDid: string,
      name: string,
      avatarRef?: string,
      groupId = newGroupId(),
    ): Promise<EnteredGroup> {
      const checkAccount = holdAccount(ports, selfDid)
      const isWanted = ports.capturePrivacyInviteLinkWrite(selfDid, groupId)
      const gk = genGk()
      const joinedAt = ports.serverTimeNow()
      const memberCap = MEMBER_CAP
      const group = { groupId, ownerGk: gk, name, memberCap, avatarUrl: avatarRef }
      await gateway.createPrivacyGroup(group)
      checkAccount()
      await writeIndex(selfDid, groupId, gk, gk.sign.publicKey, checkAccount)

      const owner = bytesToHex(gk.sign.publicKey)
      await ports.putGk(selfDid, groupId, gk)
      await ports.putGroupOwnerAnon(selfDid, groupId, owner)
      await ports.putGroupKey(selfDid, groupId, FIRST_EPOCH, newGroupKey())
      await ports.kvSet(privacyKeyStepKey(selfDid, groupId), FIRST_EPOCH)
      // Only then the group's messages are listened to.
      await ports.hydrateMySignPub(selfDid, groupId)
      checkAccount()
      ports.upsertMyGroup({ groupId, role: 'owner', joinedAt })
      const convId = ports.addGroupConversation(groupId, name, 'privacy')
      try {
        const link = buildPrivacyInviteLink(gk, groupId, name)
        await ports.savePrivacyInviteLink(selfDid, groupId, FIRST_INVITE, owner, link, isWanted)
      } catch (error) {
        console.warn('[privacyGroup] 初始邀请保存失败', groupId, messageOf(error))
      }
      ports.appendSystemMessage(convId, CREATION_NOTICE)
      return { groupId, convId }
    },

    /** Two joins at once are one. Leads into the group's conversation where the account is in it. */
    async joinPrivacyByInvite(selfDid: string, link: string): Promise<EnteredGroup> {
      const invite = parsePrivacyInvite(link)
      if (!invite || !isSigned(invite)) throw new Error('隐私群邀请链接无效')
      return await joiningFlights(`${selfDid}|${invite.gid}`, () => join(selfDid, invite))
    },
  }
}
