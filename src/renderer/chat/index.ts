/** The chat of one conversation, and what other capabilities add to it. */
export { attachmentErrorMessage } from './attachment-error.ts'
export { ChatHeader } from './chat-header.tsx'
export type { ChatPlace } from './chat-place.ts'
export { formatBubbleTime, t } from './chat-text.ts'
export { FOLDED_LENGTH } from './foldable-text-body.tsx'
export { LongText } from './long-text.tsx'
export {
  type MentionQuery,
  mentionLabel,
  mentionSegments,
  mentionTrigger,
  type TextRange,
} from './mention-text.ts'
export { PLACEHOLDER, TEXT_MESSAGE } from './message-bodies.ts'
export { MessageFileMenu } from './message-file-menu.tsx'
export { messageMenuTrigger } from './message-menu-trigger.ts'
export { hasFailed, MessageMeta } from './message-meta.tsx'
export { MessageNoticeDialog } from './message-notice-dialog.tsx'
export type {
  BubbleProps,
  CreateChatPart,
  MessageBodies,
  MessageBodyView,
  MessageMenuProps,
  OpenChat,
} from './open-chat.ts'
export { isMessage, type ThreadOpener, type ThreadPage, type ThreadRow } from './thread-page.ts'
export { useOpenedMessage } from './use-opened-message.ts'
export { WorkspaceMessages } from './workspace-messages.tsx'
