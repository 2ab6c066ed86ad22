/** The contract between the sandboxed page and the main process. */
export {
  type AccountRow,
  type AccountsClient,
  type AccountsCommand,
  type AccountsData,
  type AccountsDialog,
  type AccountsEvent,
  type AccountsRequest,
  parseAccountsRequest,
} from './accounts.ts'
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
export { eventChannel, FEATURES, type Feature, requestChannel } from './channels.ts'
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
export { type FileRequest, parseFileRequest } from './chat-files.ts'
export {
  type ContactBannerCommand,
  type ContactHandle,
  type ContactListCommand,
  type ContactLookupCommand,
  type ContactProfileCommand,
  type ContactsClients,
  type ProfileTarget,
  parseContactBannerRequest,
  parseContactListRequest,
  parseContactLookupRequest,
  parseContactProfileRequest,
} from './contacts.ts'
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
export {
  type ExternalLoginClient,
  type ExternalLoginRequest,
  type ExternalLoginState,
  type LoginChannel,
  type LoginFailure,
  type PasswordPrompt,
  parseExternalLoginRequest,
} from './external-login.ts'
export { type DesktopGlobals, type DesktopRuntime, desktopGlobals } from './globals.ts'
export { type GroupChatRequest, type GroupCommand, parseGroupChatRequest } from './group-chat.ts'
export {
  type MessageLine,
  type MessagesClient,
  type MessagesRequest,
  type MessagesThread,
  type MessagesThreadData,
  parseMessagesRequest,
} from './messages.ts'
export {
  type AvatarCatalogEntry,
  type AvatarPickResult,
  type AvatarSelection,
  type CardShareState,
  type MyProfileCommand,
  type MyProfileData,
  type MyProfileHandle,
  type MyProfileRequest,
  type MyProfileView,
  type ProfileEditorState,
  type ProfileOwner,
  type ProfilesClient,
  parseMyProfileRequest,
} from './my-profile.ts'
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
