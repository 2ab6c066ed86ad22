/*
 * Describes what passes between a page and the main process for the messages of one conversation:
 * the data a thread shows, the requests that may be sent, and the client a page works with. Each
 * request is checked by one rule per `operation`, and the request type is derived from those same
 * rules. The client speaks in conversation ids, while most requests carry a `handle`, so whoever
 * implements the client has to bring the two together.
 */
import type {
  BridgeResult,
  Capability,
  CommandReceipt,
  DesktopSession,
  LoadState,
  Query,
} from '../contract/records.ts'
import {
  type Checked,
  either,
  nothing,
  optional,
  parser,
  text,
  variants,
} from '../contract/rules.ts'
import { isChatSession } from '../contract/sessions.ts'
import type { MessageStatus } from './message.ts'
import type { DirectHeader } from './thread.ts'

export interface MessagesThreadData {
  readonly draftText: string
  readonly header: DirectHeader
  readonly messages: LoadState<readonly MessageLine[]>
  /**
   * What `loadOlder` takes as its cursor. Null has to be ruled out first, since the request
   * accepts only a text there.
   */
  readonly olderCursor: string | null
}

/**
 * Narrow on `kind` before reading further: a line of kind 'other' has neither `text` nor `status`.
 */
export type MessageLine =
  | {
      readonly id: string
      readonly kind: 'text'
      readonly text: string
      readonly fromMe: boolean
      readonly timestamp: number
      readonly status: MessageStatus | null
    }
  | {
      readonly id: string
      readonly kind: 'other'
      readonly fromMe: boolean
      readonly timestamp: number
    }

const conversationId = text(1, 256)
const messageId = text(1, 256)
/**
 * One rule serves handles, request ids and the cursor of `loadOlder`, so a change of its bounds
 * reaches all three. An empty text fails, as the lower bound is 1.
 */
const token = text(1, 128)
const handle = token
const requestId = token

/**
 * `operation` selects which fields are checked. A draft or a message may be empty here (lower
 * bound 0), but an id may not. `setVisibleConversation` also takes no conversation at all, which
 * is how the client's null gets through.
 */
const isRequest = variants('operation', {
  open: { conversationId },
  setVisibleConversation: {
    conversationId: either(nothing, conversationId),
    session: optional(isChatSession),
  },
  getSnapshot: { handle },
  subscribe: { handle },
  unsubscribe: { handle },
  loadOlder: { handle, cursor: token },
  setDraft: { handle, text: text(0, 500_000) },
  sendText: { handle, text: text(0, 500_000), requestId },
  retry: { handle, messageId, requestId },
  deleteLocal: { handle, messageId },
})

/**
 * Derived from the rule, so a field added to `isRequest` appears in the type and in the parser
 * together.
 */
export type MessagesRequest = Checked<typeof isRequest>
export const parseMessagesRequest = parser(isRequest)

export interface MessagesThread extends Query<MessagesThreadData> {
  readonly conversationId: string
  setDraft(text: string): Promise<BridgeResult>
  loadOlder(cursor: string): Promise<BridgeResult>
}

export interface MessagesClient {
  readonly capability: Capability
  thread(conversationId: string): MessagesThread
  sendText(message: {
    readonly conversationId: string
    readonly text: string
    readonly requestId: string
  }): Promise<BridgeResult<CommandReceipt>>
  retry(message: {
    readonly conversationId: string
    readonly messageId: string
    readonly requestId: string
  }): Promise<BridgeResult<CommandReceipt>>
  deleteLocal(conversationId: string, messageId: string): Promise<BridgeResult>
  /** Tells which conversation the user looks at, so that its messages count as read. */
  setVisibleConversation(
    conversationId: string | null,
    session?: DesktopSession,
  ): Promise<BridgeResult>
}
