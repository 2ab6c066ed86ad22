/** Open conversations, and what the page shows and does in them. */
export {
  type ChatClient,
  type ChatRequest,
  type ChatScope,
  type ChatThreadHandle,
  isScope,
  isTargetQuery,
  isThreadCommand,
  parseChatRequest,
  type TargetPage,
  type TargetQuery,
  type ThreadCommand,
} from './chat.ts'
export {
  type MessageLine,
  type MessagesClient,
  type MessagesRequest,
  type MessagesThread,
  type MessagesThreadData,
  parseMessagesRequest,
} from './messages.ts'
export type {
  ChatMessageView,
  ComposerView,
  DirectHeader,
  EditDraft,
  LinkPreviewView,
  MessageAction,
  MessageBody,
  MessageStatus,
  OperationState,
  ReactionGroup,
  ReplyQuote,
  ThreadSelection,
  ThreadSnapshot,
} from './thread.ts'
export { type PackedThread, packThread, unpackThread } from './thread-rows.ts'
