/** The column of conversations, and what stands beside it while none is open. */
export { ConversationsEmptyState } from './ConversationsEmptyState.tsx'
export { ConversationsPane } from './ConversationsPane.tsx'
export { conversationListItems, latest } from './conversation-items.ts'
export { conversationsText } from './conversations-text.ts'
