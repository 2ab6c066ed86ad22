import type { ErrorCode } from '../contract/errors.ts'
import type { Loaded, Loading } from '../contract/records.ts'
import type { AttachmentDraft } from './attachments.ts'
import type { ChatMessageView, ReplyQuote } from './message.ts'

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
  readonly forward: ForwardView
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
} & ({ readonly status: 'editing' | 'saving' } | Failed)

export interface ThreadSelection {
  readonly active: boolean
  readonly ids: readonly string[]
  readonly confirmingDelete: boolean
}

export type OperationState = { readonly status: 'pending' | 'succeeded' } | Failed

interface Failed {
  readonly status: 'failed'
  readonly error: { readonly code: ErrorCode }
}

/** Messages on their way to other conversations: an item for each message and target. */
export type ForwardView =
  | { readonly status: 'closed' }
  | { readonly status: 'choosing'; readonly messageIds: readonly string[] }
  | {
      readonly status: 'sending' | 'partial-failure'
      readonly batchId: string
      readonly items: readonly ForwardItem[]
    }

export type ForwardItem = { readonly messageId: string; readonly targetId: string } & OperationState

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
