import { bytesToHex, hasCode, type JsonRecord, messageOf } from '../../../lib/index.ts'
import { decodeMessage, type Message, MSG_TYPE } from '../../../lib/proto/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { MessageSource } from '../../message/chat/receive/index.ts'
import type { Route } from '../../message/chat/runtime/index.ts'
import { groupKindOf } from '../records/index.ts'
import { isGroupReceiptType } from './normal-transport.ts'
import type { ReceivingParts } from './page-reader.ts'
import type { GroupTrafficPorts } from './ports.ts'
import { privacyContentOf } from './privacy-transport.ts'
import { isAddressedTo, originOf } from './relay.ts'
import { createRound, UNANSWERED } from './round.ts'

/** What comes on the topics of the account's groups while it is connected. */
export function createGroupIngress(
  ports: GroupTrafficPorts,
  { opening, merge, receipts }: ReceivingParts,
  pullLater: (groupId: string) => void,
) {
  const { wire, sameAccount } = ports

  async function onIncomingNormal(
    self: DeviceSession,
    groupId: string,
    message: Message,
    source: MessageSource,
  ) {
    const { messageType } = message
    if (isGroupReceiptType(messageType)) {
      if (messageType === MSG_TYPE.READ) await receipts.applyGroupReadReceipt(groupId, message)
      return
    }
    const parsed = await opening.parseNormalIncoming(self, message)
    if (!parsed || !sameAccount(self)) return
    if ('unanswered' in parsed) return pullLater(groupId)
    const round = createRound(ports, groupId, 'normal')
    if ('held' in parsed) {
      const { senderHex } = originOf(message)
      const first = ports.groupFirstReadable(groupId)
      await opening.noteHeldGroupMessage(round, senderHex, parsed.keyEpoch, first)
      return
    }
    await merge.mergeGroup(parsed.item, round, source)
  }

  async function onIncomingPrivacy(
    self: DeviceSession,
    groupId: string,
    message: Message,
    source: MessageSource,
  ) {
    if (message.messageType === MSG_TYPE.PRIVACY_KEY_UPDATE) {
      ports.notePrivacyKeyUpdateSeen(message)
      await ports.claimPrivacyKeyUpdate(message, true)
      return
    }
    const content = privacyContentOf(message)
    if (!content || bytesToHex(content.groupId) !== groupId) return
    const gk = await ports.getGk(self.did, groupId)
    const signHex = gk ? bytesToHex(gk.sign.publicKey) : ''
    const receipt = receipts.readPrivacyReceipt(message, signHex)
    if (receipt) return receipts.applyPrivacyReadReceipt(receipt, signHex)
    const request = wire.parsePrivacyKeyReq(message)
    if (request) {
      ports.answerPrivacyKeyReq(message, request, true)
      return
    }

    const round = createRound(ports, groupId, 'privacy')
    const parsed = await opening.parsePrivacyIncoming(round, message, signHex)
    if (!parsed || !sameAccount(self)) return
    if ('item' in parsed) return merge.mergeGroupPrivacy(parsed.item, round, source)
    const { keyEpoch } = parsed
    const sender = bytesToHex(content.signPub)
    const first = await opening.firstReadableSeen({ groupId, kind: 'privacy', signHex })
    const waits = await opening.noteHeldGroupMessage(round, sender, keyEpoch, first)
    if (waits && ports.getMyGroup(groupId)?.role !== 'owner') {
      await ports.detectPrivacyKickedOnce(groupId, keyEpoch)
    }
  }

  async function take(groupId: string, message: Message, source: MessageSource): Promise<void> {
    const self = ports.session()
    if (!self || !ports.deps() || !(await ports.waitForBlockList(self))) return
    if (!isAddressedTo(message, groupId)) return
    const kind = await groupKindOf(ports, self.did, groupId)
    if (!kind) return pullLater(groupId)
    // Both kinds share their keys: what comes as the other kind is refused.
    if ((message.sender.length === 0) !== (kind === 'privacy')) return
    if (kind === 'privacy') await onIncomingPrivacy(self, groupId, message, source)
    else await onIncomingNormal(self, groupId, message, source)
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
        ports.confirmSeenMessages()
      }
    },

    /** For the reactions that a store keeps beside its pages. */
    async mergeStoredGroupReaction(
      { privacyGroupId, groupId }: Route,
      stored: JsonRecord,
    ): Promise<void> {
      const id = privacyGroupId || groupId
      if (id) await take(id, wire.wireToGroupMessage(stored), 'store')
    },
  }
}
