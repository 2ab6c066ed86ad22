import type { AppCore } from '@quorl/app-core/api'
import type { ChatMessage, Conversation } from '@quorl/app-core/domains/message'
import type {
  ChatScope,
  MessageAction,
  TargetPage,
  TargetQuery,
  ThreadCommand,
  ThreadSnapshot,
} from '../../../../bridge/chat/index.ts'
import type { GroupCommand } from '../../../../bridge/groups/index.ts'
import type { AccountData, ChatActions, MessageName } from '../../../account/data/index.ts'
import type { DesktopWindow } from '../../../ipc/index.ts'

/** What a thread stands in. */
export interface Surroundings {
  readonly core: AppCore
  readonly data: AccountData
  readonly scope: ChatScope
  /** Where the conversation is shown. */
  readonly window: Pick<DesktopWindow, 'id' | 'controller'>
  /** Fails once the page's session is over. */
  assertCurrent(): void
  copyText(text: string): Promise<void>
}

/** The conversation as it is at this moment. */
export interface OpenConversation {
  readonly conversation: Conversation
  readonly sessionId: string
  readonly name: string
  readonly avatarUrl?: string
}

/** The members that a draft names. It keeps them in a form that outlives the page's names for them. */
export interface DraftMentions {
  encode(command: CommandOf['set-group-text']): readonly string[]
  /** The message that leaves: with its mentions, or else a plain text. */
  frame(text: string, saved: readonly string[]): string
  /** As they are once something of that length stands in front of the text. */
  moved(saved: readonly string[], by: number): readonly string[]
}

/** What a feature may ask of the thread that it belongs to. */
export interface ThreadPorts extends Surroundings {
  /** Fails where the thread is over, or must not show the conversation now. */
  readConversation(): OpenConversation
  /**
   * Fails where the message is gone, or does not allow that. Keep and show the name that the command
   * came with; what is stored, sent or deleted takes the row's id.
   */
  getMessage(messageId: string, action?: MessageAction): ChatMessage
  /** The same for one that may stand above the loaded ones, also when the thread ends meanwhile. */
  findMessage(messageId: string, action?: MessageAction): Promise<ChatMessage>
  /** Also for a message that is gone. */
  authorOf(row: ChatMessage | undefined, open: OpenConversation): string
  /** The author's name for the others. */
  senderOf(row: ChatMessage, open: OpenConversation): string
  /**
   * Whatever writes to the others asks this first. Fails where the user may not. It answers also when
   * nobody looks any more, for what takes long.
   */
  maySend(): void
  /** Missing where a draft can name nobody. */
  readonly mentions?: DraftMentions
  /** Fails where the account has no way to the network. */
  actions(): ChatActions
  /** Does what another feature offers. */
  run(command: AnyThreadCommand, requestId: string): void | Promise<void>
  /** What the feature shows has changed. Changes of the account's data are noticed without it. */
  notify(): void
}

/** Whatever the kind of the conversation. */
export type AnyThreadCommand = ThreadCommand | GroupCommand
type Named<Command> = {
  readonly [K in keyof Command]: K extends 'messageId'
    ? MessageName
    : K extends 'messageIds'
      ? readonly MessageName[]
      : Command[K]
}
export type CommandOf = { readonly [C in AnyThreadCommand as C['action']]: Named<C> }

/** By action. What a command does at once is done when it returns; its answer is for the rest. */
export type FeatureCommands = {
  readonly [A in keyof CommandOf]?: (
    command: CommandOf[A],
    requestId: string,
  ) => void | Promise<void>
}

/** One thing that can be done in an open conversation, with its state. */
export interface ThreadFeature {
  readonly commands?: FeatureCommands
  /** Its piece of what the page sees. It is asked for at each key that the user presses. */
  view?(open: OpenConversation): Partial<ThreadSnapshot<MessageName>>
  /** Where messages can go to. */
  targets?(query: TargetQuery): TargetPage | Promise<TargetPage>
  /** Nobody looks any more. What was handed on already goes on. */
  close?(): void
}

/** Runs when the thread opens. */
export type CreateThreadFeature = (thread: ThreadPorts) => ThreadFeature
