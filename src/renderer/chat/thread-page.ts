import type {
  ChatMessageView,
  ChatScope,
  DirectHeader,
  ThreadCommand,
  ThreadHandle,
  ThreadSnapshot,
} from '../../bridge/chat/index.ts'
import type {
  GroupCommand,
  GroupHeader,
  GroupThreadEntry,
  GroupThreadSnapshot,
} from '../../bridge/groups/index.ts'
import type { BridgeResult, Capability, Loaded, Loading } from '../../bridge/index.ts'

type GroupMessage = Omit<Extract<GroupThreadEntry, { kind: 'message' }>, 'kind' | 'message'>

/** A message as the list has it. In a group it knows its author. */
export type MessageRow = ChatMessageView & Partial<GroupMessage>

/** What the chat itself says, between its messages. */
export interface NoticeRow {
  readonly id: string
  readonly timestamp: number
  readonly notice: string
}

export type ThreadRow = MessageRow | NoticeRow

export const isMessage = (row: ThreadRow): row is MessageRow => 'body' in row

/** What a conversation shows. Some of it is there in groups alone. */
export interface ThreadPage
  extends Omit<ThreadSnapshot, 'header' | 'messages'>,
    Partial<Omit<GroupThreadSnapshot, keyof ThreadSnapshot>> {
  readonly header: DirectHeader | GroupHeader
  /** Oldest first. A row that did not change is the same record as in the page before. */
  readonly messages: Loading | Loaded<readonly ThreadRow[]>
}

export type ChatCommand = ThreadCommand | GroupCommand

/** Who opens conversations of one kind. The client of one-to-one chats is the first. */
export interface ThreadOpener {
  readonly capability: Capability
  open(scope: ChatScope): Promise<BridgeResult<ThreadHandle<ThreadPage, ChatCommand>>>
}
