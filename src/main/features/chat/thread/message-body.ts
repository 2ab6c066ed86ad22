import type { ChatMessage, TextContent } from '@quorl/app-core/domains/message'
import type { ChatMessageView } from '../../../../bridge/chat/index.ts'
import type { MessageContent } from './message-content.ts'
import type { ThreadPorts } from './thread-feature.ts'

/** What a message shows, and for how long: its row is replaced when that changes. */
export interface BodyView extends Pick<ChatMessageView, 'body' | 'upload'> {
  /** Whether something else than the row has changed that is shown, such as an avatar. */
  isStale?(): boolean
  /** It is no longer shown. */
  release?(): void
}

/** Gives nothing for a message that is something else. */
export type ProjectBody = (row: ChatMessage, content: MessageContent) => BodyView | undefined

/** Runs when the thread opens. */
export type CreateMessageBody = (thread: ThreadPorts) => ProjectBody

/**
 * Complete: a new kind of text needs its line before the program can be built. They are tried in
 * their order, and a message that none of them takes is "unsupported".
 */
export type ThreadBodies = {
  readonly [Kind in
    | 'undecryptable'
    | 'call'
    | Exclude<TextContent['kind'], 'unknown'>]: CreateMessageBody
}

export const undecryptableBody: CreateMessageBody =
  () =>
  ({ undecryptable }) =>
    undecryptable && { body: { kind: 'undecryptable' } }

export const textBody: CreateMessageBody =
  () =>
  (_, { plain, summary }) =>
    plain ? { body: { kind: 'text', text: summary } } : undefined
