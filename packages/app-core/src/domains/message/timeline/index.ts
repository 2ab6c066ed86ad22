/** The rows and conversations of the signed-in account, in memory and in its database. */
export type {
  ChatMessage,
  Conversation,
  MessageStatus,
  RowChange,
  RowSelection,
} from './message.ts'
export { isConfirmed, rankOf } from './message.ts'
export {
  type Command,
  MessageState,
  type MessageStatePorts,
  type SentText,
} from './message-state.ts'
export {
  ambiguousPrivacyAnchor,
  anchorOfRowId,
  privacyMessageRowId,
  privacyReadReference,
  suffixedRowId,
} from './privacy-rows.ts'
export {
  changeRow,
  conversationOf,
  conversationOfGroup,
  conversationWith,
  dropRow,
  dropRows,
  isAbove,
  orderOfLeavingRow,
  orderOfNewRow,
  rowOf,
  rowsToRead,
  withOwnRow,
  withRow,
  withUnread,
} from './rows.ts'
export { createMessageStorage, type MessageStorage, type MessageStoragePorts } from './storage.ts'
export {
  countsAsUnread,
  unreadCountOf,
  watermarkAfterIncoming,
  watermarkFor,
  watermarkForMarkUnread,
} from './unread.ts'
