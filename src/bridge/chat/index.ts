/** Open conversations, and what the page shows and does in them. */
export {
  type AttachmentDraft,
  type AttachmentPlanGroup,
  CAPTION_MAX_LENGTH,
  type ChatFileAsset,
  type ChatFileSelection,
} from './attachments.ts'
export {
  CHAT_COMMANDS,
  type ChatClient,
  type ChatRequest,
  type ChatScope,
  type ChatThreadHandle,
  type ForwardTarget,
  isAnsweredAtEnd,
  isChatTargetQuery,
  isScope,
  parseChatRequest,
  type TargetPage,
  type TargetQuery,
  type ThreadCommand,
  type ThreadHandle,
  validCommand,
} from './chat.ts'
export { excerpt } from './excerpt.ts'
export type {
  ChatAsset,
  ChatMessageView,
  GroupInviteBody,
  LinkPreviewView,
  MessageAction,
  MessageBody,
  MessageStatus,
  ReactionGroup,
  ReplyQuote,
  UploadProgress,
} from './message.ts'
export {
  type MessageLine,
  type MessagesClient,
  type MessagesRequest,
  type MessagesThread,
  type MessagesThreadData,
  parseMessagesRequest,
} from './messages.ts'
export type {
  AssetDownload,
  ComposerView,
  DirectHeader,
  EditDraft,
  ForwardItem,
  ForwardView,
  OperationState,
  ThreadSelection,
  ThreadSnapshot,
  ViewerState,
} from './thread.ts'
export { type Packed, type PackedThread, packThread, unpackThread } from './thread-rows.ts'
