/** The column of conversations, and what stands beside it while none is open. */
export { ConversationCreateMenu, type CreateKind } from './conversation-create-menu.tsx'
export { conversationListItems } from './conversation-items.ts'
export { ConversationsEmptyState } from './conversations-empty-state.tsx'
export { ConversationsHeader, CREATE_BUTTON } from './conversations-header.tsx'
export { ConversationsPane } from './conversations-pane.tsx'
export { conversationsText } from './conversations-text.ts'
