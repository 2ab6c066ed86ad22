import type { ChatMessageView, ThreadSnapshot } from '../chat/index.ts'
import type { Loaded, Loading, LoadState } from '../contract/records.ts'
import type { GroupRole } from './group-info.ts'

/** Everything that an open group conversation shows. */
export interface GroupThreadSnapshot extends Omit<ThreadSnapshot, 'header' | 'messages'> {
  readonly header: GroupHeader
  readonly messages: Loading | Loaded<readonly GroupThreadEntry[]>
  readonly sendPermission: SendPermission
  /** The message to be shown first, until "clear-focus" names it. */
  readonly focus?: {
    readonly focusId: string
    readonly messageId: string
    readonly reason: 'mention' | 'media'
  }
  readonly composerMentions?: readonly ComposerMention[]
}

export interface GroupHeader {
  readonly conversationId: string
  readonly groupId: string
  readonly kind: 'group' | 'privacy'
  readonly name: string
  readonly avatarUrl?: string
  readonly memberCount: LoadState<number>
  readonly role: GroupRole
}

/** Whoever is anonymous is known by a code alone. */
export type GroupAuthor =
  | {
      readonly kind: 'member'
      readonly showAvatar: boolean
      readonly name: string
      readonly avatarUrl?: string
    }
  | {
      readonly kind: 'anonymous'
      readonly showAvatar: true
      readonly code: string
      readonly avatarUrl: string
    }

export type GroupThreadEntry =
  | {
      readonly kind: 'system'
      readonly id: string
      readonly timestamp: number
      readonly text: string
    }
  | {
      readonly kind: 'message'
      readonly author: GroupAuthor
      /** Names the author to this thread's own requests. */
      readonly senderKey?: string
      readonly mentions?: readonly MentionSpan[]
      /** By emoji. */
      readonly reactionParticipants?: Readonly<
        Record<string, readonly { readonly author: GroupAuthor; readonly mine: boolean }[]>
      >
      readonly message: ChatMessageView
    }

/** Counts UTF-16 code units, the end excluded. */
export interface MentionSpan {
  readonly start: number
  readonly end: number
  readonly target: 'all' | 'me' | 'other'
}

export interface ComposerMention {
  readonly key: string
  readonly start: number
  readonly end: number
  readonly label: string
}

export type SendPermission =
  | { readonly allowed: true }
  | {
      readonly allowed: false
      readonly reason: 'unavailable' | 'loading' | 'dissolved' | 'not-member' | 'key-recovering'
    }
  | {
      readonly allowed: false
      readonly reason: 'muted'
      readonly mute:
        | { readonly scope: 'all' }
        | { readonly scope: 'member'; readonly permanent: true }
        /** By the server's clock, in milliseconds. */
        | { readonly scope: 'member'; readonly until: number }
    }

/** Whom the composer can name. The key is good for the lease that gave it. */
export type MentionCandidate = { readonly key: string } & (
  | { readonly kind: 'all' }
  | { readonly kind: 'member'; readonly name: string; readonly avatarUrl: string }
  | { readonly kind: 'anonymous'; readonly code: string; readonly avatarUrl: string }
)
