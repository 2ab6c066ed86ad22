import type { MessagesClient } from '../../bridge/chat/index.ts'
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import type { ChatFilesClient } from '../../bridge/media/index.ts'
import type { ThreadOpener } from './thread-page.ts'

/** Where a chat stands, and whom it tells. Another session or conversation makes another chat. */
export interface ChatPlace {
  chat: Pick<ThreadOpener, 'open'>
  /** Hears which conversation the user looks at. */
  api: Pick<MessagesClient, 'setVisibleConversation'>
  files: Pick<ChatFilesClient, 'openLink'>
  session: DesktopSession
  /** As the list shows it, until the thread has a header of its own. */
  conversation: Pick<ConversationEntry, 'id' | 'kind' | 'name' | 'avatarUrl' | 'groupId'>
  /** The own picture, for what the user has reacted to. */
  accountAvatarUrl?(): string | undefined
  /** The user hears that something failed, and the console the code. */
  onError(code: ErrorCode): void
  /** The user hears just that. */
  onNotice(message: string): void
  /** Something that this program doesn't offer yet was asked for. */
  onUnavailable(): void
}
