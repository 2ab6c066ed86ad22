import { type GroupKeyRing, selectGroupKey } from '../../../crypto/index.ts'
import { bytesToHex, didKey, messageOf } from '../../../lib/index.ts'
import { decodeKeyUpdate, type Message, MSG_TYPE } from '../../../lib/proto/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { GroupKind } from '../membership.ts'
import type { PageItemStatus } from './key-scan.ts'
import type { GroupMerge } from './merge.ts'
import { isGroupReceiptType } from './normal-transport.ts'
import type { GroupOpening } from './opening.ts'
import type { GroupTrafficPorts } from './ports.ts'
import { privacyContentOf } from './privacy-transport.ts'
import type { GroupReceipts } from './read-receipts.ts'
import { originOf } from './relay.ts'
import type { Round } from './round.ts'
import { displayTimeOf } from './wire-message.ts'

export interface ReceivingParts {
  readonly opening: GroupOpening
  readonly merge: GroupMerge
  readonly receipts: GroupReceipts
}

/** One pull of one group, for the account that runs when it begins. */
export interface GroupPull {
  readonly self: DeviceSession
  readonly groupId: string
  readonly kind: GroupKind
  /** The account's signing key there in hex; empty in normal groups. */
  readonly signHex: string
  isActive(): boolean
}

interface Page {
  readonly round: Round
  ring: GroupKeyRing
}

export function checkActive({ isActive, kind }: GroupPull): void {
  if (isActive()) return
  throw new Error(`${kind === 'privacy' ? 'privacy ' : ''}group pull cancelled`)
}

/** Takes what a store has of a group, message by message, to where it belongs. */
export function createPageReader(
  { keyring, groupState, visible, wire, keys }: GroupTrafficPorts,
  { opening, merge, receipts }: ReceivingParts,
) {
  const loadRing = ({ self, groupId }: GroupPull) => keyring.loadGroupKeyRing(self.did, groupId)

  const isHistory = ({ groupId }: GroupPull, message: Message): boolean =>
    visible.isBeforeVisibleFrom(groupId, displayTimeOf(message))

  async function processNormal(
    pull: GroupPull,
    page: Page,
    message: Message,
  ): Promise<PageItemStatus> {
    const { self, groupId } = pull
    const { round } = page
    const { messageType = 0, sender } = message
    if (sender.length === 0) return 'done' // of the other kind
    if (isGroupReceiptType(messageType)) {
      if (messageType === MSG_TYPE.READ) await receipts.applyGroupReadReceipt(groupId, message)
      return 'done'
    }
    const { senderHex, deviceHex, seq } = originOf(message)
    const known = round.storedRow(`${deviceHex}:${seq}`)
    const author = known && didKey(known.fromMe ? self.did : (known.senderDid ?? ''))
    if (isHistory(pull, message) || author === senderHex) return 'done'

    const parsed = await opening.parseNormalIncoming(self, message, page.ring)
    checkActive(pull)
    if (!parsed) return 'done'
    if ('unanswered' in parsed) return 'unanswered'
    if ('held' in parsed) {
      const { keyEpoch } = parsed
      if (parsed.groupId !== groupId) return 'done'
      const first = groupState.groupFirstReadable(groupId)
      const waits = await opening.noteHeldGroupMessage(round, senderHex, keyEpoch, first)
      return waits ? { heldEpoch: keyEpoch } : 'done'
    }
    const { item } = parsed
    // A key was derived, and the rest of the page may need it.
    if (!selectGroupKey(page.ring, item.keyEpoch)) page.ring = await loadRing(pull)
    if (item.rawGroupId === groupId) await merge.mergeGroup(item, round)
    return 'done'
  }

  async function claimKey(
    { self, groupId }: GroupPull,
    page: Page,
    message: Message,
  ): Promise<PageItemStatus> {
    let update: ReturnType<typeof decodeKeyUpdate>
    try {
      update = decodeKeyUpdate(message.messageContent)
    } catch (error) {
      console.warn('[privacy] invalid key update during pull:', messageOf(error))
      return 'done'
    }
    const { keyEpoch } = update
    if (bytesToHex(update.groupId) !== groupId) return 'done'
    const find = async () =>
      `${await Promise.all([
        keyring.getGroupKey(self.did, groupId, keyEpoch),
        keyring.lentGroupKeys(self.did, groupId, keyEpoch),
      ])}`
    const before = await find()
    const claim = await keys.claimPrivacyKeyUpdate(message, false)
    if (claim === 'wait') return { heldEpoch: keyEpoch }
    if ((await find()) === before) return 'done'
    page.ring = await keyring.loadGroupKeyRing(self.did, groupId)
    return 'key'
  }

  async function processPrivacy(
    pull: GroupPull,
    page: Page,
    message: Message,
  ): Promise<PageItemStatus> {
    const { groupId, signHex } = pull
    if (message.sender.length > 0) return 'done' // of the other kind
    if (message.messageType === MSG_TYPE.PRIVACY_KEY_UPDATE) {
      keys.notePrivacyKeyUpdateSeen(message, false)
      return claimKey(pull, page, message)
    }
    const content = privacyContentOf(message)
    if (!content || bytesToHex(content.groupId) !== groupId) return 'done'
    const receipt = receipts.readPrivacyReceipt(message, signHex)
    if (receipt) {
      await receipts.applyPrivacyReadReceipt(receipt, signHex)
      return 'done'
    }
    const request = wire.parsePrivacyKeyReq(message)
    if (request) {
      keys.answerPrivacyKeyReq(message, request, false)
      return 'done'
    }
    if (isHistory(pull, message)) return 'done'

    const parsed = await opening.parsePrivacyIncoming(page.round, message, signHex, page.ring)
    checkActive(pull)
    if (!parsed) return 'done'
    if ('held' in parsed) {
      const { keyEpoch } = parsed
      const sender = bytesToHex(content.signPub)
      const first = await opening.firstReadableHere(pull)
      const waits = await opening.noteHeldGroupMessage(page.round, sender, keyEpoch, first)
      return waits ? { heldEpoch: keyEpoch } : 'done'
    }
    await merge.mergeGroupPrivacy(parsed.item, page.round)
    return 'done'
  }

  return {
    /** Before the first message of a page. */
    openPage: async (pull: GroupPull, round: Round): Promise<Page> => ({
      round,
      ring: await loadRing(pull),
    }),

    process: (pull: GroupPull, page: Page, message: Message): Promise<PageItemStatus> =>
      pull.kind === 'normal'
        ? processNormal(pull, page, message)
        : processPrivacy(pull, page, message),
  }
}
