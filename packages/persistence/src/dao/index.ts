/** The queries of an account's database, by the records that they read and write. */
export {
  type CallRecord,
  type ChatDao,
  type ChatDaoPorts,
  createChatDao,
  type MessagePage,
  type RecentFile,
} from './chat.ts'
export type { ChatMessage, Conversation, MessageStatus } from './message.ts'
export { type MessagePayload, packPayload, unpackPayload } from './message-payload.ts'
export { cursorOf, type MessageRow, rowToMessage } from './message-row.ts'
export type { SearchHit } from './message-search.ts'
export type { MediaFrame } from './message-write.ts'
