/** The queries of an account's database, by the records that they read and write. */
export {
  type AvatarDisplayRow,
  createAvatarDisplayDao,
} from './avatar-display.ts'
export {
  type CallRecord,
  type ChatDaoPorts,
  createChatDao,
  type RecentFile,
} from './chat.ts'
export { createContactDao } from './contact.ts'
export { createConvPrefDao } from './conv-pref.ts'
export { createGroupDao } from './group.ts'
export { cursorOf, type MessagePage } from './message-pages.ts'
export { type MessagePayload, packPayload, unpackPayload } from './message-payload.ts'
export { type MessageRow, rowToMessage } from './message-row.ts'
export type { SearchHit } from './message-search.ts'
export { createOutboxDao } from './outbox.ts'
export {
  createPendingInboundDao,
  type PendingInboundMessage,
} from './pending-inbound.ts'
export { createReceiptExclusionDao } from './receipt-exclusion.ts'
export { tryOut } from './try-out.ts'
