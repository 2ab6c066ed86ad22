import type { ErrorCode } from '../contract/errors.ts'
import type { Loaded, Loading } from '../contract/records.ts'
import type { AttachmentDraft } from './attachments.ts'
import type { ChatMessageView, ReplyQuote } from './message.ts'

/**
 * Everything that an open one-to-one conversation shows. The page keeps no chat state of its own.
 * Whatever names a message does so by a `Name`, never by a string: so the compiler finds a row's id,
 * which changes as the message leaves.
 */
export interface ThreadSnapshot<Name = string> {
  readonly header: DirectHeader
  /** Oldest first. A message that did not change is the same record as in the snapshot before. */
  readonly messages: Loading | Loaded<readonly ChatMessageView<Name>[]>
  /** For "load-older"; null when there is nothing older. */
  readonly olderCursor: string | null
  readonly composer: ComposerView<Name>
  /** The last "submit-composer" that added a message. */
  readonly lastComposerSendRequestId?: string
  readonly selection: ThreadSelection<Name>
  readonly forward: ForwardView<Name>
  /** What became of the commands, by request id. */
  readonly operations: Readonly<Record<string, OperationState>>
  readonly attachments: AttachmentDraft
  /** By asset id. */
  readonly downloads: Readonly<Record<string, AssetDownload>>
  readonly viewer: ViewerState
}

export interface DirectHeader {
  readonly conversationId: string
  readonly presence: 'unknown'
  readonly name: string
  readonly avatarUrl?: string
}

export type ComposerView<Name = string> =
  | { readonly mode: 'text'; readonly text: string }
  | { readonly mode: 'reply'; readonly text: string; readonly target: ReplyQuote<Name> }
  | EditDraft<Name>

export type EditDraft<Name = string> = {
  readonly mode: 'edit'
  readonly text: string
  readonly originalText: string
  readonly messageId: Name
  readonly savedDraft: string
} & ({ readonly status: 'editing' | 'saving' } | Failed)

export interface ThreadSelection<Name = string> {
  readonly active: boolean
  readonly ids: readonly Name[]
  readonly confirmingDelete: boolean
}

export type OperationState = { readonly status: 'pending' | 'succeeded' } | Failed

interface Failed {
  readonly status: 'failed'
  readonly error: { readonly code: ErrorCode }
}

/** Messages on their way to other conversations: an item for each message and target. */
export type ForwardView<Name = string> =
  | { readonly status: 'closed' }
  | { readonly status: 'choosing'; readonly messageIds: readonly Name[] }
  | {
      readonly status: 'sending' | 'partial-failure'
      readonly batchId: string
      readonly items: readonly ForwardItem<Name>[]
    }

export type ForwardItem<Name = string> = {
  readonly messageId: Name
  readonly targetId: string
} & OperationState

export type AssetDownload =
  | {
      readonly status: 'downloading'
      readonly completedBytes: number
      readonly totalBytes: number
    }
  | { readonly status: 'downloaded' }
  | Failed

/** The picture, film or voice that is looked at or listened to. */
export type ViewerState =
  | { readonly status: 'closed' }
  | (ViewedAsset & { readonly status: 'thumbnail' | 'loading' | 'unsupported' })
  | (ViewedAsset & { readonly status: 'image'; readonly displayUrl: string })
  | (ViewedAsset & {
      readonly status: 'video' | 'voice'
      readonly displayUrl: string
      readonly playing: boolean
      readonly durationMs: number
      readonly positionMs: number
      /** Names this opening of a video in the log. */
      readonly logAttempt?: string
    })
  | (ViewedAsset & Failed)

interface ViewedAsset {
  readonly assetId: string
  /** Its place among what can be stepped through. */
  readonly navigation?: { readonly index: number; readonly count: number }
}
