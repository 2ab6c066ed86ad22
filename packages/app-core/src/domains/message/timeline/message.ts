import type { MessageOrder } from '../../../lib/index.ts'
import type { LinkPreview } from '../chat/wire/index.ts'

export type MessageStatus =
  'sending' | 'sent' | 'delivered' | 'read' | 'failed' | 'translating' | 'translateFailed'

/** One row of a conversation. What has no value is absent. */
export interface ChatMessage {
  readonly id: string
  readonly fromMe: boolean
  /** With its framing, as it travels; empty for a placeholder. */
  readonly text: string
  readonly ts: number
  /** Without one the row stands by its time. */
  readonly order?: MessageOrder
  /** Own rows only. */
  readonly status?: MessageStatus
  /** Why the row failed. */
  readonly error?: string
  /** What receipts for an own row name: the number, and the device or the anonymous signing key. */
  readonly sentSeq?: number
  readonly sentDev?: string
  /** The author, in a group. */
  readonly senderDid?: string
  /** The author, where members are anonymous to each other. */
  readonly senderSignPub?: string
  readonly pseudonym?: string
  /** Only the author can have made it: the number of such a message, others can change. */
  readonly nonce?: string
  readonly system?: true
  readonly meeting?: unknown
  readonly call?: unknown
  /** Stands for a message that could not be opened yet. */
  readonly undecryptable?: true
  /** The first entry is the text before the first edit. */
  readonly edits?: { text: string; ts: number }[]
  readonly editedAt?: number
  /**
   * Anybody can send a group's edits again. By their names: when each was taken first, whether or not
   * its text is shown.
   */
  readonly editTimes?: Readonly<Record<string, number>>
  /** By reactor, which is 'me' for this account. */
  readonly reactions?: Record<string, string[]>
  /** In a group, when each reaction was last given or taken back, by emoji and reactor. */
  readonly reactionTimes?: Readonly<Record<string, number>>
  readonly linkPreview?: LinkPreview
  readonly originalText?: string
  readonly translatedFrom?: string
  readonly progress?: number
  readonly mediaUri?: string
  readonly mediaUris?: string[]
  readonly pendingMediaUris?: string[]
  readonly mediaSendSeq?: number
}

export interface Conversation {
  readonly id: string
  /** Absent for a one-to-one conversation too. */
  readonly kind?: 'direct' | 'group' | 'privacy'
  /** Empty for groups. */
  readonly did: string
  readonly groupId?: string
  readonly name?: string
  /** The loaded rows in their order, the newest last. */
  readonly messages: readonly ChatMessage[]
  readonly unread: number
  readonly lastReadTs?: number
  readonly muted?: boolean
  /** Older rows may be stored. */
  readonly hasMore?: boolean
  /**
   * Stored rows above the loaded ones that had not been read. They are here to be counted and
   * confirmed, and are shown when their page is loaded.
   */
  readonly unreadAbove?: readonly ChatMessage[]
}

/** Which stored rows of a conversation are meant: one, or own ones that wait for a receipt. */
export type RowSelection =
  | { readonly id: string }
  | { readonly sentBy: readonly string[]; readonly statuses: readonly MessageStatus[] }

/** Answers the same row where there is nothing to change, also when it is applied a second time. */
export type RowChange = (row: ChatMessage) => ChatMessage

/** How far an own row has come; undefined for those that no receipt concerns. */
export const rankOf = (status: MessageStatus | undefined): number | undefined =>
  status && RANKS[status]

/** Whether a receipt has said that the peer has it, whatever became of the send's own answer. */
export const isConfirmed = ({ status }: ChatMessage): boolean =>
  status === 'delivered' || status === 'read'

const RANKS: Partial<Record<MessageStatus, number>> = {
  failed: -1,
  sending: 0,
  sent: 1,
  delivered: 2,
  read: 3,
}
