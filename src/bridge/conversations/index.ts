/** The list of the account's conversations. */
export {
  type ConversationCommand,
  type ConversationEntry,
  type ConversationListData,
  type ConversationsClient,
  type EntryPreview,
  packConversations,
  parseConversationsRequest,
  unpackConversations,
} from './conversations.ts'
