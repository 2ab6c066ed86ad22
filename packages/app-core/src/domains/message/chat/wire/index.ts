/** One-to-one messages between the form that is sealed and opened and the form that travels. */
export { sealEnvelope as sealBytes } from '@quorl/crypto-app-sdk'
export { bytesToDid, initiateSession, sdkBundleToWire, wireBundleToSdk } from './bundle.ts'
export {
  type CallSignal,
  type DecodedCallSignal,
  decodeCallSignal,
  encodeCallSignal,
  isInviteExpired,
} from './call-signal.ts'
export {
  CALL_GROUP_MSG_TYPE,
  CALL_MSG_TYPE,
  type CallKind,
  type CallMedia,
  callTypeOf,
  isAnyCallMessageType,
  isCallMessageType,
  mediaTypeOf,
  messageTypeFor,
} from './call-types.ts'
export { fromEnvPreview, type LinkPreview, toEnvPreview } from './link-preview.ts'
export {
  filterCandidates,
  frameMention,
  MENTION_ALL,
  type MentionSpan,
  mentionsDid,
  type ParsedMention,
  parseMention,
} from './mention.ts'
export {
  decodeEnvelope,
  encodeEnvelope,
  type MessageEnvelope,
  REACTION_OP,
  type ReactionOp,
} from './message-envelope.ts'
export {
  drHeaderForDevice,
  findWrapHello,
  hasWrapForDevice,
  isOwnEcho,
  messageNotForDevice,
  wrapIndexForDevice,
} from './recipients.ts'
export { helloFromInit, initFromHello, type WrapTarget } from './wrap.ts'
