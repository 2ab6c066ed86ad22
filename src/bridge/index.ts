/** The contract between the sandboxed page and the main process. */
export {
  type ApplicationEvent,
  type ApplicationIdentity,
  type ApplicationReply,
  type ApplicationRequest,
  type ApplicationSnapshot,
  type ConversationSummary,
  type DesktopClient,
  type LoginCapability,
  parseRequest,
  type SelfCheckSnapshot,
} from './application.ts'
export { eventChannel, type Feature, requestChannel } from './channels.ts'
export {
  type ChatClient,
  type ChatRequest,
  type ChatScope,
  type ChatThreadHandle,
  parseChatRequest,
  type TargetPage,
  type TargetQuery,
  type ThreadCommand,
} from './chat.ts'
export {
  type ConversationCommand,
  type ConversationEntry,
  type ConversationListData,
  type ConversationsClient,
  type ConversationsRequest,
  type EntryPreview,
  parseConversationsRequest,
} from './conversations.ts'
export { DesktopBridgeError, type ErrorCode } from './errors.ts'
export { type DesktopGlobals, type DesktopRuntime, desktopGlobals } from './globals.ts'
export {
  type MessageLine,
  type MessagesClient,
  type MessagesRequest,
  type MessagesThread,
  type MessagesThreadData,
  parseMessagesRequest,
} from './messages.ts'
export {
  type PairLoginClient,
  type PairLoginRequest,
  type PairLoginState,
  parsePairLoginRequest,
} from './pair-login.ts'
export {
  type BridgeResult,
  type Capability,
  type CommandReceipt,
  type DesktopSession,
  type Failure,
  type FlowSnapshot,
  type HandleEvent,
  type Loaded,
  type Loading,
  type LoadState,
  type Query,
  type SnapshotChange,
  sameSession,
} from './records.ts'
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
export {
  parseWindowRequest,
  type WindowClient,
  type WindowRequest,
  type WindowSnapshot,
} from './window.ts'
