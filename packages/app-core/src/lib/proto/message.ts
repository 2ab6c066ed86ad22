import { bytesToHex } from '../bytes.ts'
import { bool, bytes, type Decoded, int64, nested, recordCodec, repeated, uint } from './record.ts'

const messageId = recordCodec(
  { senderDeviceId: bytes(1), senderSeq: uint(2) },
  /** The address of the group, where the message went to one. */
  { groupId: bytes(3) },
)

/** The value of a hybrid logical clock. */
export const hlc = recordCodec({ physicalTime: int64(1), logicalCounter: uint(2) }, {})

/** The keys of the side that opens a session. */
export const hello = recordCodec(
  {},
  {
    /** Its device identity key. */
    ik: bytes(1),
    /** Its ephemeral key: the name stands for a signed prekey, which travels elsewhere. */
    spk: bytes(2),
    /** The one-time prekey of the other side that it used, if any. */
    opk: bytes(3),
  },
)

/** All messages of this device up to this number have arrived. */
const ackMark = recordCodec({ senderDeviceId: bytes(1), watermarkSeq: uint(2) }, {})

const always = {
  /** A bundle, or the content of a group message. */
  messageContent: bytes(1),
  /** The 16 bytes of a DID; empty in privacy groups. */
  sender: bytes(2),
  /** The 16 bytes of a DID, or the 32 of a group's address. */
  receiver: bytes(3),
  timestamp: int64(4),
}

const maybe = {
  messageId: nested(5, messageId),
  hlc: nested(6, hlc),
  /** The message that this one changes or reacts to. */
  anchorMsgId: nested(7, messageId),
  /** The store keeps one message for each hash, and none without. */
  messageHash: bytes(8),
  signature: bytes(9),
  /** Set by the service, like the two after it. */
  serverTimestamp: int64(10),
  messageStored: bool(11),
  serverSignature: bytes(12),
  messageType: uint(13),
  helloParams: nested(14, hello),
  ackMarks: repeated(15, ackMark),
  /** The device that acknowledges. */
  ackDevice: bytes(16),
  anchorHlc: nested(17, hlc),
  mentionAll: bool(18),
}

const received = recordCodec(always, maybe)

/** A meeting's group stands here for the service's push notice; devices never read it. */
const sent = recordCodec(always, { ...maybe, meetingGroupId: bytes(19) })

export type MessageId = Decoded<typeof messageId>
export type Hlc = Decoded<typeof hlc>
export type Hello = Decoded<typeof hello>
export type AckMark = Decoded<typeof ackMark>
/** What relays and stores handle: a header that they read, around content that they cannot. */
export type Message = Decoded<typeof received>

export const { encode: encMessageId, decode: decMessageId } = messageId
export const { encode: encHlc, decode: decHlc } = hlc
export const { encode: encHello, decode: decHello } = hello
export const { encode: encAckMark, decode: decAckMark } = ackMark
export const { encode: encodeMessage } = sent
export const { decode: decodeMessage } = received

/** How logs name a message: by device and number, without its group. */
export const messageRefHex = ({ senderDeviceId, senderSeq }: MessageId): string =>
  bytesToHex(encMessageId({ senderDeviceId, senderSeq }))
