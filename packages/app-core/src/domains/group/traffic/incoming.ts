import { bytesToHex, hasCode, type JsonRecord, messageOf } from '../../../lib/index.ts'
import { decodeMessage, type Message, MSG_TYPE } from '../../../lib/proto/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { MessageSource } from '../../message/chat/receive/index.ts'
import type { Route } from '../../message/chat/runtime/index.ts'
import type { PrivacyGroupIdentity } from '../membership.ts'
import { groupKindOf } from '../records/index.ts'
import { isArrival } from './arrival.ts'
import { isGroupReceiptType } from './normal-transport.ts'
import type { ReceivingParts } from './page-reader.ts'
import type { GroupTrafficPorts } from './ports.ts'
import { type PrivacyKeyReq, privacyContentOf } from './privacy-transport.ts'
import { isAddressedTo, originOf } from './relay.ts'
import { createRound, UNANSWERED } from './round.ts'

/** What comes on the topics of the account's groups while it is connected. */
export function createGroupIngress(
  ports: GroupTrafficPorts,
  { opening, merge, receipts }: ReceivingParts,
  pullLater: (groupId: string) => void,
) {
  const { engine, privacyGateway, groups, keyring, groupState, timeline, wire, keys } = ports
  const { sameAccount } = engine

  /** This and the next two answer false for what cannot be opened or judged yet. */
  async function onIncomingNormal(
    self: DeviceSession,
    groupId: string,
    message: Message,
    source: MessageSource,
  ): Promise<boolean> {
    const { messageType } = message
    if (isGroupReceiptType(messageType)) {
      if (isArrival(message)) keys.noteArrival(groupId)
      if (messageType === MSG_TYPE.READ) await receipts.applyGroupReadReceipt(groupId, message)
      return true
    }
    const parsed = await opening.parseNormalIncoming(self, message)
    if (!parsed || !sameAccount(self)) return true
    if ('unanswered' in parsed) {
      pullLater(groupId)
      return false
    }
    const round = createRound(ports, groupId, 'normal')
    if ('held' in parsed) {
      const { senderHex } = originOf(message)
      const first = groupState.groupFirstReadable(groupId)
      return !(await opening.noteHeldGroupMessage(round, senderHex, parsed.keyEpoch, first))
    }
    await merge.mergeGroup(parsed.item, round, source)
    return true
  }

  /** Members who lack a key ask as well, and can read what is sealed with a later one than theirs. */
  async function isNewcomer(
    { did }: DeviceSession,
    groupId: string,
    gk: PrivacyGroupIdentity,
    { signPubHex }: PrivacyKeyReq,
  ): Promise<boolean> {
    if (signPubHex === bytesToHex(gk.sign.publicKey)) return false
    const known = privacyGateway
      .cachedPrivacyRoster(groupId, gk)
      .find(({ signPub, status }) => signPub === signPubHex && status === 'active')
    const newest = await keyring.currentGroupKey(did, groupId)
    return !known || !newest || known.joinedEpoch > newest.keyEpoch
  }

  async function onIncomingPrivacy(
    self: DeviceSession,
    groupId: string,
    message: Message,
    source: MessageSource,
  ): Promise<boolean> {
    if (message.messageType === MSG_TYPE.PRIVACY_KEY_UPDATE) {
      keys.notePrivacyKeyUpdateSeen(message, true)
      await keys.claimPrivacyKeyUpdate(message, true)
      keys.repeatPrivacyKeyReq(groupId)
      return true
    }
    const content = privacyContentOf(message)
    if (!content || bytesToHex(content.groupId) !== groupId) return true
    const gk = await ports.gk.getGk(self.did, groupId)
    const signHex = gk ? bytesToHex(gk.sign.publicKey) : ''
    const receipt = receipts.readPrivacyReceipt(message, signHex)
    if (receipt) {
      await receipts.applyPrivacyReadReceipt(receipt, signHex)
      return true
    }
    const request = wire.parsePrivacyKeyReq(message)
    if (request) {
      if (gk && (await isNewcomer(self, groupId, gk, request))) keys.noteArrival(groupId)
      keys.answerPrivacyKeyReq(message, request, true)
      return true
    }

    const round = createRound(ports, groupId, 'privacy')
    const parsed = await opening.parsePrivacyIncoming(round, message, signHex)
    if (!parsed || !sameAccount(self)) return true
    if ('item' in parsed) {
      await merge.mergeGroupPrivacy(parsed.item, round, source)
      return true
    }
    const { keyEpoch } = parsed
    const sender = bytesToHex(content.signPub)
    const first = await opening.firstReadableSeen({ groupId, kind: 'privacy', signHex })
    const waits = await opening.noteHeldGroupMessage(round, sender, keyEpoch, first)
    if (waits && groups.getMyGroup(groupId)?.role !== 'owner') {
      await keys.detectPrivacyKickedOnce(groupId, keyEpoch)
    }
    return !waits
  }

  async function take(groupId: string, message: Message, source: MessageSource): Promise<boolean> {
    const self = engine.session()
    if (!self || !engine.deps() || !(await engine.waitForBlockList(self))) return false
    if (!isAddressedTo(message, groupId)) return true
    const kind = await groupKindOf(ports, self.did, groupId)
    if (!kind) {
      pullLater(groupId)
      return false
    }
    // Both kinds share their keys: what comes as the other kind is refused.
    if ((message.sender.length === 0) !== (kind === 'privacy')) return true
    const open = kind === 'privacy' ? onIncomingPrivacy : onIncomingNormal
    return open(self, groupId, message, source)
  }

  return {
    /** Never fails. What is dropped here for a passing reason comes again from the store. */
    async onIncomingGroup(groupId: string, payload: Uint8Array): Promise<void> {
      try {
        await take(groupId, decodeMessage(payload), 'waku')
      } catch (error) {
        if (hasCode(error, UNANSWERED)) return pullLater(groupId)
        console.warn('[relay-service] onIncomingGroup 失败:', messageOf(error))
      } finally {
        timeline.confirmSeenMessages()
      }
    },

    /** For the reactions that a store keeps beside its pages. False where one must come again. */
    async mergeStoredGroupReaction(
      { privacyGroupId, groupId }: Route,
      stored: JsonRecord,
    ): Promise<boolean> {
      const id = privacyGroupId || groupId
      if (!id) return true
      try {
        return await take(id, wire.wireToGroupMessage(stored), 'store')
      } catch (error) {
        if (hasCode(error, UNANSWERED)) return false
        throw error
      }
    },
  }
}
