/** What groups send and receive: sealed, signed, opened, and brought to their conversations. */
export { publishArrival } from './arrival.ts'
export {
  type BundleOrigin,
  buildGroupBundle,
  buildGroupReceiptBundle,
  openGroupBundleRaw,
  verifyGroupBundleSig,
} from './bundle.ts'
export {
  decodeKeyDistFrame,
  decodeKeyReqFrame,
  encodeKeyDistFrame,
  encodeKeyReqFrame,
  type KeyDistFrame,
  type KeyReqFrame,
} from './key-frames.ts'
export { createKeyTimes, type LearntTimes } from './learnt-times.ts'
export { makeRealNameStrategy, wasPrivacyMemberAtDissolution } from './members.ts'
export type {
  GroupMessageItem,
  GroupSend,
  ParsedGroupMessage,
  PrivacyGroupMessageItem,
} from './normal-transport.ts'
export type {
  GroupTimeline,
  GroupTrafficPorts,
  MeetingTexts,
  ServiceWork,
} from './ports.ts'
export type {
  AdoptKey,
  KeyUpdateClaim,
  ParsedPrivacyGroupMessage,
  PrivacyKeyReq,
  PrivacySend,
} from './privacy-transport.ts'
export {
  createGroupRelay,
  encodeGroupWireMessage,
  type GroupOpenResult,
  type GroupRelay,
  type GroupSealing,
} from './relay.ts'
export {
  type ArrivedGroupMessage,
  createIncomingGroupMessages,
  createSystemRecords,
  type GroupRows,
  type SystemRecords,
} from './rows.ts'
export {
  type AnnouncementKey,
  frameAnnouncementKey,
  frameGroupSystem,
  type MeetingRecord,
} from './text-frames.ts'
export { createGroupTraffic, type GroupTraffic } from './traffic.ts'
export { createGroupTransport, type GroupTransport } from './transport.ts'
