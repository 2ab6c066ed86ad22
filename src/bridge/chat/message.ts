export type MessageStatus = 'sending' | 'sent' | 'delivered' | 'read' | 'failed'

/** One message, as it is drawn. */
export interface ChatMessageView<Name = string> {
  /** What the page calls it, also once it has left. Nobody else does. */
  readonly id: Name
  readonly timestamp: number
  readonly fromMe: boolean
  readonly status: MessageStatus | null
  readonly editedAt?: number
  readonly body: MessageBody
  readonly linkPreview?: LinkPreviewView
  /** How far the own files have got, until they are sent. */
  readonly upload?: UploadProgress
  readonly reply?: ReplyQuote<Name>
  readonly reactions: readonly ReactionGroup[]
  readonly actions: readonly MessageAction[]
}

export type MessageBody =
  | { readonly kind: 'text'; readonly text: string }
  | {
      readonly kind: 'image' | 'video' | 'file'
      readonly asset: ChatAsset
      readonly caption?: string
    }
  | { readonly kind: 'album'; readonly images: readonly ChatAsset[]; readonly caption?: string }
  | { readonly kind: 'voice'; readonly asset: ChatAsset }
  | {
      readonly kind: 'contact'
      readonly did: string
      readonly name: string
      readonly avatarUrl?: string
    }
  | GroupInviteBody
  | {
      readonly kind: 'call'
      readonly mediaType: 'audio' | 'video'
      /** What `result` may be grows with the peers' programs. */
      readonly result: string
      readonly durationMs?: number
    }
  | { readonly kind: 'undecryptable' | 'unsupported' }

export interface GroupInviteBody {
  readonly kind: 'group-invite'
  readonly name: string
  /** Missing where the card names no group. */
  readonly groupId?: string
  readonly privacy: boolean
  readonly memberCount: number
  readonly avatarUrl?: string
  readonly state: 'open' | 'joined' | 'pending' | 'expired'
  readonly expired: boolean
}

/** One file of a message. */
export interface ChatAsset {
  /** That of the message, a slash, and the file's place in the message. */
  readonly id: string
  readonly name: string
  readonly mime: string
  readonly bytes: number
  readonly width?: number
  readonly height?: number
  readonly durationMs?: number
  /** A small picture of it, of images and videos only. */
  readonly displayUrl?: string
}

export interface UploadProgress {
  readonly completedBytes: number
  readonly totalBytes: number
  /** From 0 to 1. */
  readonly ratio: number
}

export type MessageAction =
  'delete-local' | 'reply' | 'copy' | 'forward' | 'select' | 'react' | 'edit'

export interface LinkPreviewView {
  readonly url: string
  readonly title: string
  readonly description?: string
}

export interface ReplyQuote<Name = string> {
  readonly messageId: Name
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
