/** The queries of an account's database, by the records that they read and write. */
export {
  type AvatarDisplayDao,
  type AvatarDisplayRow,
  createAvatarDisplayDao,
} from './avatar-display.ts'
export {
  type CallRecord,
  type ChatDao,
  type ChatDaoPorts,
  createChatDao,
  type RecentFile,
} from './chat.ts'
export { type ContactDao, createContactDao } from './contact.ts'
export { type ConvPrefDao, createConvPrefDao } from './conv-pref.ts'
export { createGroupDao, type GroupDao } from './group.ts'
export { cursorOf, type MessagePage } from './message-pages.ts'
export { type MessagePayload, packPayload, unpackPayload } from './message-payload.ts'
export { type MessageRow, rowToMessage } from './message-row.ts'
export type { SearchHit } from './message-search.ts'
export { createOutboxDao, type OutboxDao } from './outbox.ts'
export {
  createPendingInboundDao,
  type PendingInboundDao,
  type PendingInboundMessage,
} from './pending-inbound.ts'
export { createReceiptExclusionDao, type ReceiptExclusionDao } from './receipt-exclusion.ts'
