import type {
  ChatMessageView,
  ChatScope,
  ThreadCommand,
  ThreadHandle,
  ThreadSnapshot,
} from '../../bridge/chat/index.ts'
import type {
  ComposerMention,
  GroupAuthor,
  GroupCommand,
  MentionSpan,
  SendPermission,
} from '../../bridge/groups/index.ts'
import type { BridgeResult, Capability, Loaded, Loading } from '../../bridge/index.ts'

/** A message as the list has it. Where several people write, it knows its author. */
export interface MessageRow extends ChatMessageView {
  readonly author?: GroupAuthor
  /** Names the author to the thread's own requests. */
  readonly senderKey?: string
  readonly mentions?: readonly MentionSpan[]
}

/** What the chat itself says, between its messages. */
export interface NoticeRow {
  readonly id: string
  readonly timestamp: number
  readonly notice: string
}

export type ThreadRow = MessageRow | NoticeRow

export const isMessage = (row: ThreadRow): row is MessageRow => 'body' in row

/** What every kind of conversation shows. */
export interface ThreadPage extends Omit<ThreadSnapshot, 'header' | 'messages'> {
  readonly header: { readonly name: string; readonly avatarUrl?: string }
  /** Oldest first. A row that did not change is the same record as in the page before. */
  readonly messages: Loading | Loaded<readonly ThreadRow[]>
  /** Groups alone say whether one may write there. */
  readonly sendPermission?: SendPermission
  readonly composerMentions?: readonly ComposerMention[]
}

export type ChatCommand = ThreadCommand | GroupCommand

/** Who opens conversations of one kind. The client of one-to-one chats is the first. */
export interface ThreadOpener {
  readonly capability: Capability
  open(scope: ChatScope): Promise<BridgeResult<ThreadHandle<ThreadPage, ChatCommand>>>
}
