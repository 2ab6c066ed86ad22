import { type GroupKeyRing, selectGroupKey } from '../../../crypto/index.ts'
import { did16 } from '../../../gateways/index.ts'
import { bytesToHex, type HlcValue, hexToBytes } from '../../../lib/index.ts'
import {
  decodeGroupBundle,
  encodeMessage,
  type Message,
  type MessageId,
  MSG_TYPE,
} from '../../../lib/proto/index.ts'
import type { GroupSender } from '../engine.ts'
import { type BundleOrigin, openGroupBundleRaw } from './bundle.ts'
import { addressOf, groupWireMessage, type SendPlace } from './wire-message.ts'

export type GroupOpenResult =
  | { readonly status: 'ok'; readonly text: string; readonly raw: Uint8Array }
  /** Genuine, but nobody here has the key of its epoch, or can derive it. */
  | { readonly status: 'held'; readonly keyEpoch: number }

/** What the service of the normal groups does for their messages. */
export interface GroupSealing {
  /** Seals with the newest key that is held, and fails without one. */
  sealGroupOutgoing(
    sender: GroupSender,
    groupId: string,
    seq: number,
    plaintext: string | Uint8Array,
  ): Promise<{ readonly keyEpoch: number; readonly content: Uint8Array }>
  /** Fails where the sender did not write it. The key of its account is in hex. */
  openGroupIncoming(
    selfDid: string,
    groupId: string,
    content: Uint8Array,
    senderHex: string,
    deviceHex: string,
    seq: number,
    accountIk: string,
  ): Promise<GroupOpenResult>
}

export interface WireOptions {
  /** The message that this one changes or reacts to. */
  readonly anchorMsgId?: MessageId
  readonly anchorHlc?: HlcValue
  /** A text without one. */
  readonly messageType?: number
  readonly mentionAll?: boolean
}

export interface BuiltMessage {
  readonly message: Message
  readonly keyEpoch: number
}

/** As the message around the content says. */
export const originOf = ({ sender, messageId }: Message): BundleOrigin => ({
  senderHex: bytesToHex(sender),
  deviceHex: bytesToHex(messageId?.senderDeviceId ?? new Uint8Array()),
  seq: messageId?.senderSeq ?? 0,
})

/** Whether the message went to the group that its content names. */
export function isAddressedTo({ receiver, messageId }: Message, groupId: string): boolean {
  const address = bytesToHex(addressOf(groupId))
  return (
    bytesToHex(receiver) === address &&
    bytesToHex(messageId?.groupId ?? new Uint8Array()) === address
  )
}

export const encodeGroupWireMessage = ({ message }: BuiltMessage): Uint8Array =>
  encodeMessage(message)

export type GroupRelay = ReturnType<typeof createGroupRelay>

/** Normal groups' messages between their words and the form in which relays take them. */
export const createGroupRelay = ({ sealGroupOutgoing, openGroupIncoming }: GroupSealing) => ({
  async buildGroupWireMessage(
    sender: GroupSender,
    groupId: string,
    place: SendPlace,
    plaintext: string | Uint8Array,
    options: WireOptions = {},
  ): Promise<BuiltMessage> {
    const { anchorMsgId, anchorHlc, messageType = MSG_TYPE.GROUP_MESSAGE, mentionAll } = options
    const sealed = await sealGroupOutgoing(sender, groupId, place.seq, plaintext)
    const wire = {
      groupId,
      content: sealed.content,
      sender: did16(sender.did),
      device: hexToBytes(sender.deviceIdHex),
    }
    const message = groupWireMessage(wire, place, {
      messageType,
      anchorMsgId,
      anchorHlc: anchorHlc && { physicalTime: anchorHlc.l, logicalCounter: anchorHlc.c },
      mentionAll: mentionAll || undefined,
    })
    return { message, keyEpoch: sealed.keyEpoch }
  },

  /** `ring`: keys that are at hand. Whoever opens a page of messages reads them once. */
  async parseGroupWireMessage(
    message: Message,
    selfDid: string,
    accountIk: string,
    ring?: GroupKeyRing,
  ): Promise<GroupOpenResult> {
    const { messageId, messageContent } = message
    if (!messageId?.groupId?.length) {
      throw new Error('[group-relay] 非群消息(MessageId.group_id 为空)')
    }
    const bundle = decodeGroupBundle(messageContent)
    const groupId = bytesToHex(bundle.groupId)
    if (!isAddressedTo(message, groupId)) {
      throw new Error('[group-relay] 群地址与 bundle.group_id 不一致')
    }
    const origin = originOf(message)
    const key = ring && selectGroupKey(ring, bundle.keyEpoch)
    if (key) {
      const raw = openGroupBundleRaw(bundle, key, origin, accountIk)
      return { status: 'ok', text: new TextDecoder().decode(raw), raw }
    }
    const { senderHex, deviceHex, seq } = origin
    return openGroupIncoming(selfDid, groupId, messageContent, senderHex, deviceHex, seq, accountIk)
  },
})
