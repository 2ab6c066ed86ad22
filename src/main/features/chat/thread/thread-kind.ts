import type { ChatMessage, Conversation } from '@quorl/app-core/domains/message'
import { personName, shortDid } from '@quorl/app-core/lib'
import type { ThreadCommand, ThreadSnapshot } from '../../../../bridge/chat/index.ts'
import type { AccountData, MessageName } from '../../../account/data/index.ts'
import type { AnyThreadCommand, DraftMentions, OpenConversation } from './thread-feature.ts'

/** What sets one kind of conversation apart. All else is the same thread. */
export interface ThreadKind<Snapshot, Command> {
  accepts(conversation: Conversation): boolean
  /**
   * Whether the thread is over once its conversation is hidden, deleted or of another kind. Else it
   * goes on when that is back.
   */
  readonly endsWithConversation: boolean
  /** Fails with the reason where the user may not write. Without it, there is none. */
  maySend?(open: OpenConversation): void
  /** Where members can be named. */
  readonly mentions?: DraftMentions
  isShown(row: ChatMessage, conversation: Conversation): boolean
  /** The name above a message and its quotes, also of one that is gone. */
  authorOf(row: ChatMessage | undefined, open: OpenConversation): string
  /** The name that goes out with a quote: what the user calls people is not for others. */
  senderOf(row: ChatMessage, open: OpenConversation, data: AccountData): string
  /** Another value whenever `authorOf` may give other names than before. */
  namesVersion(open: OpenConversation): unknown
  /** From what the page knows to what the features know, such as the ids of messages. */
  translate(command: Command, open: OpenConversation): AnyThreadCommand
  /** The way back, and what only this kind shows. */
  project(snapshot: ThreadSnapshot<MessageName>, open: OpenConversation): Snapshot
}

/** What others call a person: how the user calls them stays here. */
export function outwardName(
  { accountDid, myProfile, display, contacts }: AccountData,
  did: string,
): string {
  const peer = () => display.peerCard(did) ?? contacts.contacts.getContact(did)
  const names = did === accountDid ? myProfile.profileSnapshot() : peer()
  return personName({ ...names, remark: undefined }, shortDid(did))
}

/** The page may know everything of a one-to-one conversation as it is. */
export const directThread: ThreadKind<ThreadSnapshot, ThreadCommand> = {
  accepts: ({ groupId }) => !groupId,
  endsWithConversation: false,
  isShown: () => true,
  authorOf: (row, { name }) => (row?.fromMe ? '你' : name),
  senderOf: ({ fromMe }, { conversation }, data) =>
    outwardName(data, fromMe ? data.accountDid : conversation.did),
  namesVersion: ({ name }) => name,
  translate: (command) => command,
  project: (snapshot) => snapshot,
}
