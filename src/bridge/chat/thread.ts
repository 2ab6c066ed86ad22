import type { ErrorCode } from '../contract/errors.ts'
import type { Loaded, Loading } from '../contract/records.ts'

/** Everything that an open one-to-one conversation shows. The page keeps no chat state of its own. */
export interface ThreadSnapshot {
  readonly header: DirectHeader
  /** Oldest first. A message that did not change is the same record as in the snapshot before. */
  readonly messages: Loading | Loaded<readonly ChatMessageView[]>
  /** For "load-older"; null when there is nothing older. */
  readonly olderCursor: string | null
  readonly composer: ComposerView
  /** The last "submit-composer" that added a message. */
  readonly lastComposerSendRequestId?: string
  readonly selection: ThreadSelection
  readonly forward: { readonly status: 'closed' }
  /** What became of the commands, by request id. */
  readonly operations: Readonly<Record<string, OperationState>>
  readonly attachments: { readonly status: 'closed' }
  readonly downloads: Readonly<Record<string, never>>
  readonly viewer: { readonly status: 'closed' }
}

export interface DirectHeader {
  readonly conversationId: string
  readonly presence: 'unknown'
  readonly name: string
  readonly avatarUrl?: string
}

export type MessageStatus = 'sending' | 'sent' | 'delivered' | 'read' | 'failed'

export interface ChatMessageView {
  readonly id: string
  readonly timestamp: number
  readonly fromMe: boolean
  readonly status: MessageStatus | null
  readonly editedAt?: number
  readonly body: MessageBody
  readonly linkPreview?: LinkPreviewView
  readonly reply?: ReplyQuote
  readonly reactions: readonly ReactionGroup[]
  readonly actions: readonly MessageAction[]
}

export type MessageBody =
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'undecryptable' | 'unsupported' }

export type MessageAction =
  'delete-local' | 'reply' | 'copy' | 'forward' | 'select' | 'react' | 'edit'

export interface LinkPreviewView {
  readonly url: string
  readonly title: string
  readonly description?: string
}

export interface ReplyQuote {
  readonly messageId: string
  readonly author: string
  readonly summary: string
  /** Whether the quoted message is among the loaded ones. */
  readonly available: boolean
}

export interface ReactionGroup {
  readonly emoji: string
  readonly count: number
  readonly mine: boolean
}

export type ComposerView =
  | { readonly mode: 'text'; readonly text: string }
  | { readonly mode: 'reply'; readonly text: string; readonly target: ReplyQuote }
  | EditDraft

export type EditDraft = {
  readonly mode: 'edit'
  readonly text: string
  readonly originalText: string
  readonly messageId: string
  readonly savedDraft: string
} & (
  | { readonly status: 'editing' | 'saving' }
  | { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }
)

export interface ThreadSelection {
  readonly active: boolean
  readonly ids: readonly string[]
  readonly confirmingDelete: boolean
}

export type OperationState =
  | { readonly status: 'pending' | 'succeeded' }
  | { readonly status: 'failed'; readonly error: { readonly code: ErrorCode } }
