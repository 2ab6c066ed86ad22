import type { ChatClient, MessagesClient } from '../../bridge/chat/index.ts'
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'

/**
 * What the workspace hands to `WorkspaceMessages`, the chat of the conversation that it has
 * selected. Another session or conversation mounts it anew; the callbacks stay the same throughout.
 */
export interface ChatPlace {
  chat: ChatClient
  /** Hears which conversation the user looks at. */
  api: Pick<MessagesClient, 'setVisibleConversation'>
  session: DesktopSession
  /** As the list shows it, until the thread has a header of its own. */
  conversation: Pick<ConversationEntry, 'id' | 'kind' | 'name' | 'avatarUrl' | 'groupId'>
  /** The user hears that something failed, and the console the code. */
  onError(code: ErrorCode): void
  /** Something that this program doesn't offer yet was asked for. */
  onUnavailable(): void
}
