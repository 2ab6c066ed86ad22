/** The column of conversations, and what stands beside it while none is open. */
export {
  actionAvailability,
  type ConversationAction,
  ConversationContextMenu,
} from './conversation-context-menu.tsx'
export { ConversationCreateMenu, type CreateKind } from './conversation-create-menu.tsx'
export { ConversationDeleteDialog } from './conversation-delete-dialog.tsx'
export { conversationListItems } from './conversation-items.ts'
export { ConversationsEmptyState } from './conversations-empty-state.tsx'
export { ConversationsHeader, CREATE_BUTTON } from './conversations-header.tsx'
export { ConversationsPane } from './conversations-pane.tsx'
export { conversationsText } from './conversations-text.ts'
