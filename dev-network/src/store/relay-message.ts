/*
 * Describes a relay message as a table of protobuf field numbers and kinds, from which both the
 * static type and the decoder follow, so that a field is added in one place. The message log takes
 * messages of this type, treats two of the type numbers apart, and writes the others by name
 * through `typeName`.
 */
import { decode, type Schema, type Values } from '../lib/protobuf.ts'

/**
 * Serves for the message's own id and for its anchor, so a change here alters both. The log names
 * a message by device and number alone and leaves `groupId` out.
 */
const messageId = {
  senderDeviceId: [1, 'bytes'],
  senderSeq: [2, 'long'],
  groupId: [3, 'bytes'],
} as const satisfies Schema

/**
 * The log sorts by `physicalTime` first and by `logicalCounter` second. It writes the counter in
 * 16 bits, hence the limit of 0xffff in `hasPlace`.
 */
const hlc = { physicalTime: [1, 'long'], logicalCounter: [2, 'number'] } as const satisfies Schema

/** What every message on an inbox or group topic is. Who may read its content is sealed in it. */
export const RELAY_MESSAGE = {
  messageContent: [1, 'bytes'],
  sender: [2, 'bytes'],
  receiver: [3, 'bytes'],
  timestamp: [4, 'long'],
  messageId: [5, messageId],
  hlc: [6, hlc],
  anchorMsgId: [7, messageId],
  messageHash: [8, 'bytes'],
  signature: [9, 'bytes'],
  serverTimestamp: [10, 'long'],
  messageStored: [11, 'flag'],
  serverSignature: [12, 'bytes'],
  messageType: [13, 'number'],
  helloParams: [14, { ik: [1, 'bytes'], spk: [2, 'bytes'], opk: [3, 'bytes'] }],
  ackMarks: [15, { senderDeviceId: [1, 'bytes'], watermarkSeq: [2, 'long'] }, 'many'],
  ackDevice: [16, 'bytes'],
  anchorHlc: [17, hlc],
  mentionAll: [18, 'flag'],
  meetingGroupId: [19, 'bytes'],
} as const satisfies Schema

export type RelayMessage = Values<typeof RELAY_MESSAGE>

export const decodeRelayMessage = (payload: Uint8Array): RelayMessage =>
  decode(RELAY_MESSAGE, payload)

/**
 * Such a message is filed under its anchor and gets no row, so pages of messages don't contain it.
 */
export const REACTION = 10
/**
 * `append` drops this type before it remembers the hash.
 */
export const MEETING_CONTROL = 30

/**
 * 16 and 17 have no entry, so `typeName(16)` gives '16', while `typeName(2)` gives
 * 'MESSAGE_TYPE_MESSAGE'.
 */
const TYPE_NAMES: Readonly<Record<number, string>> = {
  0: 'UNSPECIFIED',
  1: 'HELLO',
  2: 'MESSAGE',
  3: 'DELIVERED',
  4: 'READ',
  5: 'GROUP_MESSAGE',
  6: 'IMAGE',
  7: 'VIDEO',
  8: 'FILE',
  9: 'VOICE',
  10: 'REACTION',
  11: 'INVITE_CARD',
  12: 'SYSTEM',
  13: 'GROUP_KEY_DIST',
  14: 'PRIVACY_KEY_UPDATE',
  15: 'EDIT',
  18: 'CALL_INVITE_AUDIO',
  19: 'CALL_INVITE_VIDEO',
  20: 'CALL_RINGING',
  21: 'CALL_ACCEPT',
  22: 'CALL_REJECT',
  23: 'CALL_BUSY',
  24: 'CALL_CANCEL',
  25: 'CALL_HANGUP',
  26: 'CALL_MISSED',
  27: 'CALL_GROUP_INVITE_AUDIO',
  28: 'CALL_GROUP_INVITE_VIDEO',
  29: 'CALL_GROUP_REKEY',
  30: 'CALL_GROUP_CTRL',
  31: 'ACCOUNT_SYNC',
}

/** Types without a name travel as their number: clients throw away a name that they don't know. */
export const typeName = (type: number): string =>
  TYPE_NAMES[type] ? `MESSAGE_TYPE_${TYPE_NAMES[type]}` : String(type)
