import { bytesToHex, didKey, groupAddr, hexToBytes, messageOf } from '../../../lib/index.ts'
import { MSG_TYPE } from '../../../lib/proto/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { groupSenderOf } from '../engine.ts'
import { chainPosition, isJoinSource, type Membership } from '../key-chain.ts'
import { groupKindOf } from '../records/index.ts'
import { decodeKeyReqFrame, encodeKeyReqFrame, publishArrival } from '../traffic/index.ts'
import type { KeyDistribution } from './distribution.ts'
import type { JoinNotices } from './join-notices.ts'
import type { KeyDebtBook } from './key-debts.ts'
import type { GroupKeyPorts } from './ports.ts'
import { isSameAccount, joinEpochsOf, type KeyServing, membershipOf } from './serving.ts'

/** What came of a question. Without an epoch, nobody knows whether they are a member. */
interface Served {
  readonly sent: number
  readonly joinedEpoch?: number
}

const NOTHING: Served = { sent: 0 }
const MEMBERS_ASKED = 5

export type KeyExchange = ReturnType<typeof createKeyExchange>

/** Members of a normal group ask each other for its keys, and answer. */
export function createKeyExchange(
  ports: GroupKeyPorts,
  { isGone }: Pick<KeyDebtBook, 'isGone'>,
  { planFor, give, logFailure }: KeyServing,
  { oweGroupKeys, settleDebts, settleSoon, notePaid }: KeyDistribution,
  { announceJoin }: Pick<JoinNotices, 'announceJoin'>,
) {
  const { engine, gateway, groups, keyring, announcedJoins, announcements } = ports
  const isOwner = (groupId: string): boolean => groups.getMyGroup(groupId)?.role === 'owner'

  async function serve(
    self: DeviceSession,
    groupId: string,
    did: string,
    known?: Membership,
    onlyEpoch?: number,
  ): Promise<Served> {
    // In this order: what is here before the store says yes is what the member may have.
    const held = await keyring.readGroupKeys(self.did, groupId)
    if (held.length === 0) return NOTHING
    const row = known ? undefined : await gateway.getMembership(groupId, did)
    if (row && isGone(groupId, didKey(did), row.joinedEpoch)) return NOTHING
    const member = known ?? (row ? membershipOf(row) : undefined)
    if (!member || !engine.sameAccount(self)) return NOTHING

    const requester = { did, member, onlyEpoch }
    const { active, joinedEpoch, source } = member
    const isNewcomer = active && !isSameAccount(did, self.did) && joinedEpoch > 0
    const isAtJoin = ({ epoch }: { epoch: number }) =>
      chainPosition('normal', epoch) === joinedEpoch
    let plan = planFor(self, groupId, held, requester)
    if (isNewcomer && isJoinSource(source) && !plan.give.some(isAtJoin)) {
      // Others may have come before them, of whom this device has not heard either.
      const joins = joinEpochsOf(await gateway.listMembers(groupId))
      plan = planFor(self, groupId, held, requester, joins)
    }
    const isBeyond = held.every(({ epoch }) => chainPosition('normal', epoch) < joinedEpoch)
    if (isNewcomer && isBeyond && plan.derived.length === 0 && isOwner(groupId)) {
      if (onlyEpoch !== undefined) return { sent: 0, joinedEpoch }
      // Somebody came in between who is gone again: then the members get a new key.
      await oweGroupKeys(groupId, [did])
      const paid = await settleDebts(self, groupId)
      return { sent: paid.has(didKey(did)) ? 1 : 0, joinedEpoch }
    }
    const isPublished = await give(self, groupId, did, plan)
    if (!isPublished && plan.give.length > 0) throw new Error('the keys reached no device')
    return { sent: plan.give.length, joinedEpoch }
  }

  /** Never fails. An owner tries again at the next sync. */
  async function answer(
    groupId: string,
    did: string,
    known?: Membership,
    onlyEpoch?: number,
  ): Promise<Served> {
    const self = engine.session()
    if (!self) return NOTHING
    try {
      const served = await serve(self, groupId, did, known, onlyEpoch)
      const isPaid = served.sent > 0 && onlyEpoch === undefined && isOwner(groupId)
      if (isPaid) await notePaid(self, groupId, did)
      return served
    } catch (error) {
      logFailure(groupId, error)
      if (isOwner(groupId) && onlyEpoch === undefined) {
        await oweGroupKeys(groupId, [did]).catch((failure) => logFailure(groupId, failure))
      }
      return { sent: 0, joinedEpoch: known?.joinedEpoch }
    }
  }

  return {
    /** For somebody whom the owner lets in, and tells the group of. */
    async serveGroupKey(
      groupId: string,
      did: string,
      known?: Membership,
      onlyEpoch?: number,
    ): Promise<{ sent: number }> {
      const self = engine.session()
      const { sent, joinedEpoch } = await answer(groupId, did, known, onlyEpoch)
      if (!self || !isOwner(groupId)) return { sent }
      // Whoever has not heard of the group asks for nothing.
      if (sent === 0) settleSoon(groupId)
      if (joinedEpoch !== undefined) {
        await announcedJoins.markAnnouncedJoin(self.did, groupId, did, joinedEpoch)
      }
      return { sent }
    },

    async onGroupKeyReq(sender16: Uint8Array, body: Uint8Array): Promise<void> {
      const self = engine.session()
      if (!self) return
      const { groupId, epoch } = decodeKeyReqFrame(body)
      // A privacy group's keys are not for whoever made a normal group of the same id.
      if ((await groupKindOf(ports, self.did, groupId)) !== 'normal') return
      if ((await keyring.readGroupKeys(self.did, groupId)).length === 0) return
      const did = `did:vq:${bytesToHex(sender16)}`
      if (epoch === undefined && isOwner(groupId)) {
        await announcements.upgradeLegacyAnnouncement(self.did, groupId, false)
      }
      if (!engine.sameAccount(self)) return
      const { sent, joinedEpoch } = await answer(groupId, did, undefined, epoch)
      if (sent === 0 || joinedEpoch === undefined || epoch !== undefined) return
      await announceJoin(self, groupId, { did, joinedEpoch })
    },

    /** To all who are there, so that they write what this account can read. Never fails. */
    async sayArrival(self: DeviceSession, groupId: string): Promise<void> {
      try {
        const seq = await engine.nextSeq(self.deviceId)
        const ts = engine.serverTimeNow()
        const hlc = await engine.advanceSendHlc(bytesToHex(groupAddr(hexToBytes(groupId))), ts)
        const transport = engine.transport()
        if (!transport || !engine.sameAccount(self)) return
        const sender = groupSenderOf(self)
        await publishArrival({ transport, sender, groupId, seq, hlc, ts })
      } catch (error) {
        logFailure(groupId, error)
      }
    },

    /** Some of those who have the group's keys beside its owner, who may be away. */
    async membersToAsk({ did }: DeviceSession, groupId: string): Promise<string[]> {
      const members = await gateway
        .listMembers(groupId)
        .catch(() => groups.getGroupMembers(groupId))
      return members
        .filter(({ status, memberRef }) => status === 'active' && !isSameAccount(memberRef, did))
        .slice(0, MEMBERS_ASKED)
        .map(({ memberRef }) => memberRef)
    },

    /** Answers the message's number, -1 where nobody was there to ask, null where it failed. */
    async requestGroupKey(
      self: DeviceSession,
      groupId: string,
      peerDid: string,
      epoch?: number,
    ): Promise<number | null> {
      if (!engine.sameAccount(self)) return null
      try {
        const frame = encodeKeyReqFrame(groupId, epoch)
        return await engine.sendPlaintext(peerDid, frame, { messageType: MSG_TYPE.GROUP_KEY_REQ })
      } catch (error) {
        console.warn('[relay-service] 群钥请求发送失败:', messageOf(error))
        return null
      }
    },
  }
}
