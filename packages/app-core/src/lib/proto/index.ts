/** Messages as they travel between devices, relays and stores. */
export {
  type Bundle,
  decGrant,
  decodeBundle,
  decWrap,
  encGrant,
  encodeBundle,
  encWrap,
  type Grant,
  type Wrap,
} from './bundle.ts'
export {
  decodeGroupBundle,
  decodeKeyUpdate,
  decodePrivacyGroupMessage,
  encKeyUpdateEntry,
  encodeGroupBundle,
  encodeKeyUpdate,
  encodePrivacyGroupMessage,
  type GroupBundle,
  type KeyUpdate,
  type KeyUpdateEntry,
  type PrivacyGroupMessage,
} from './group-content.ts'
export {
  type AckMark,
  decAckMark,
  decHello,
  decHlc,
  decMessageId,
  decodeMessage,
  encAckMark,
  encHello,
  encHlc,
  encMessageId,
  encodeMessage,
  type Hello,
  type Hlc,
  type Message,
  type MessageId,
  messageRefHex,
} from './message.ts'
export { MSG_TYPE } from './message-type.ts'
export { Reader } from './reader.ts'
export {
  bool,
  bytes,
  type Decoded,
  type Field,
  int64,
  nested,
  type RecordCodec,
  recordCodec,
  repeated,
  uint,
} from './record.ts'
export { Writer } from './writer.ts'
