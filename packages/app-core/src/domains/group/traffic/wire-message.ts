import { sha256 } from '@quorl/crypto-app-sdk'
import { u64BE } from '../../../gateways/index.ts'
import {
  concat,
  groupAddr,
  groupTopic,
  type HlcValue,
  hexToBytes,
  MAX_OFFSET_MS,
  type MessageOrder,
} from '../../../lib/index.ts'
import { encodeMessage, type Message } from '../../../lib/proto/index.ts'
import type { PublishPort } from '../../message/chat/send/index.ts'

/** The place of a message among those of its sender, and in the group. */
export interface SendPlace {
  /** Of the sending device, or in a privacy group of the signing key. */
  readonly seq: number
  readonly hlc: HlcValue
  readonly ts: number
}

export interface WireContent {
  readonly groupId: string
  readonly content: Uint8Array
  /** The 16 bytes of the account; empty in a privacy group, which is how one is recognised. */
  readonly sender: Uint8Array
  /** The 16 bytes of the device, or the first ones of the signing key. */
  readonly device: Uint8Array
}

type Header = Pick<
  Message,
  'messageType' | 'anchorMsgId' | 'anchorHlc' | 'mentionAll' | 'ackMarks' | 'ackDevice'
>

export const addressOf = (groupId: string): Uint8Array => groupAddr(hexToBytes(groupId))

export function groupWireMessage(
  { groupId, content, sender, device }: WireContent,
  { seq, hlc, ts }: SendPlace,
  header: Header = {},
): Message {
  const address = addressOf(groupId)
  return {
    messageContent: content,
    sender,
    receiver: address,
    timestamp: ts,
    messageId: { senderDeviceId: device, senderSeq: seq, groupId: address },
    hlc: { physicalTime: hlc.l, logicalCounter: hlc.c },
    messageHash: sha256(concat(content, device, u64BE(seq))),
    ...header,
  }
}

export const publishToGroup = (
  transport: PublishPort,
  groupId: string,
  message: Message,
): Promise<void> =>
  transport.publish(groupTopic(addressOf(groupId)), encodeMessage(message), { ephemeral: true })

/** When the message is shown: the relay's stamp where there is one, for a sender's clock may be off. */
export const displayTimeOf = ({
  serverTimestamp = 0,
  timestamp,
}: Pick<Message, 'serverTimestamp' | 'timestamp'>): number =>
  serverTimestamp > 0 ? serverTimestamp : timestamp

/** One whose clock is far ahead stands where the relay saw it, or it would stay below all answers. */
export function orderOf(message: Message, dev: string): MessageOrder {
  const { hlc, messageId, timestamp, serverTimestamp = 0 } = message
  const seq = messageId?.senderSeq ?? 0
  const l = hlc?.physicalTime || timestamp
  const isAhead = serverTimestamp > 0 && l - serverTimestamp > MAX_OFFSET_MS
  return isAhead
    ? { l: serverTimestamp, c: 0, dev, seq }
    : { l, c: hlc?.logicalCounter ?? 0, dev, seq }
}
