/** What happens on the timeline: texts leave, arrive, are read, confirmed and changed. */
export {
  confirmedConversationRowId,
  confirmedMessageId,
  type DeliveryPorts,
  failureReason,
  type SendAck,
  type TextOutbox,
  type TextSender,
} from './delivery.ts'
export {
  type ArrivedMessage,
  createIncomingMessages,
  type IncomingMessages,
  type IncomingPorts,
  withArrived,
} from './incoming.ts'
export {
  createMediaAggregate,
  createMediaOutgoing,
  type LinkEntry,
  type MediaEntry,
  type MediaKind,
  type MediaOptions,
  type MediaOutgoing,
  type MediaOutgoingPorts,
  type MediaPick,
  type MediaSection,
  type MediaSendStart,
  type MediaTab,
} from './media/index.ts'
export {
  anchorClockOf,
  createMessageMutations,
  type Editor,
  type EditSender,
  editorMatchesAuthor,
  type MessageMutations,
  type MessageRoute,
  type MutationPorts,
  type ReactionSender,
  routeOf,
} from './mutations.ts'
export {
  createOutgoingMessages,
  type LocalSend,
  type OutgoingMessages,
  type OutgoingPorts,
} from './outgoing.ts'
export type { ApplyReaction, ReactionChange } from './reactions.ts'
export {
  createMessageReads,
  type MessageReads,
  type PrivacyReadMark,
  type PrivacyReadSender,
  type ReadPorts,
  type ReadReceiptSender,
} from './reads.ts'
export {
  createReceiptApplication,
  type ReceiptApplication,
  type ReceiptApplicationPorts,
} from './receipts.ts'
export { createMessageResends, type MessageResends, namesOfMessage } from './resends.ts'
