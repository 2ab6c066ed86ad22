import { sha256 } from '@quorl/crypto-app-sdk'
import { did16, u64BE } from '../../../../gateways/index.ts'
import { concat, type HlcValue, hexToBytes } from '../../../../lib/index.ts'
import {
  type AckMark,
  encodeBundle,
  encodeMessage,
  type Hlc,
  type MessageId,
  MSG_TYPE,
} from '../../../../lib/proto/index.ts'
import { helloFromInit, sdkBundleToWire, type WrapTarget } from '../wire/index.ts'

/** What the network may know of a message beside its way. */
export interface MessageHeader {
  /** Without one the message is content. */
  readonly messageType?: number
  /** The message that this one acts on, and its clock. */
  readonly anchorMsgId?: MessageId
  readonly anchorHlc?: HlcValue
  /** What a receipt confirms, and for which device. */
  readonly ack?: { readonly marks: readonly AckMark[]; readonly device: Uint8Array }
  readonly meetingGroupId?: Uint8Array
}

export interface OutboundMessage {
  readonly header: MessageHeader
  readonly senderDid: string
  readonly receiverDid: string
  readonly deviceId: string
  readonly seq: number
  readonly hlc: HlcValue
  /** The reading that the clock was moved with. */
  readonly timestamp: number
}

type Sealed = Parameters<typeof sdkBundleToWire>[0]

export const encodeContent = (sealed: Sealed, targets: readonly WrapTarget[]): Uint8Array =>
  encodeBundle(sdkBundleToWire(sealed, targets))

const wireHlc = ({ l, c }: HlcValue): Hlc => ({ physicalTime: l, logicalCounter: c })

/**
 * The store keeps one message for each hash. With the number in it no two messages share one, and
 * the same bytes sent twice do.
 */
const messageHash = (content: Uint8Array, deviceId: Uint8Array, seq: number): Uint8Array =>
  sha256(concat(content, deviceId, u64BE(seq)))

/** The targets are those that the content was encoded for. */
export function encodeOutbound(
  content: Uint8Array,
  targets: readonly WrapTarget[],
  { header, senderDid, receiverDid, deviceId, seq, hlc, timestamp }: OutboundMessage,
): Uint8Array {
  const senderDeviceId = hexToBytes(deviceId)
  const { anchorMsgId, anchorHlc, ack, meetingGroupId } = header
  const init = targets.find((target) => target.init)?.init
  return encodeMessage({
    messageContent: content,
    sender: did16(senderDid),
    receiver: did16(receiverDid),
    timestamp,
    messageId: { senderDeviceId, senderSeq: seq },
    hlc: wireHlc(hlc),
    anchorMsgId,
    messageHash: messageHash(content, senderDeviceId, seq),
    messageType: header.messageType ?? (init ? MSG_TYPE.HELLO : MSG_TYPE.MESSAGE),
    helloParams: init && helloFromInit(init),
    ackMarks: ack && [...ack.marks],
    ackDevice: ack?.device,
    anchorHlc: anchorHlc && wireHlc(anchorHlc),
    meetingGroupId,
  })
}
