import type { MessageOrder } from '@quorl/app-core/lib'

export type MessageStatus =
  'sending' | 'sent' | 'delivered' | 'read' | 'failed' | 'translating' | 'translateFailed'

/** One row of a conversation. What has no value is absent. */
export interface ChatMessage {
  id: string
  fromMe: boolean
  /** With its framing, as it travels. */
  text: string
  ts: number
  order?: MessageOrder
  system?: true
  status?: MessageStatus
  error?: string
  /** What receipts for an own message name. */
  sentSeq?: number
  sentDev?: string
  senderDid?: string
  senderSignPub?: string
  pseudonym?: string
  /** Stands for a message that could not be opened yet. */
  undecryptable?: true
  reactions?: Record<string, string[]>
  pendingMediaUris?: string[]
  mediaUri?: string
  mediaUris?: string[]
  mediaSendSeq?: number
  meeting?: unknown
  call?: unknown
  editedAt?: number
  edits?: { text: string; ts: number }[]
  linkPreview?: { url: string }
  originalText?: string
  translatedFrom?: string
}

export interface Conversation {
  id: string
  /** Absent for a direct one. */
  kind?: 'direct' | 'group' | 'privacy'
  /** Empty for groups. */
  did: string
  groupId?: string
  name?: string
  unread: number
  lastReadTs?: number
  muted?: boolean
  /** The loaded ones, the newest last. */
  messages: readonly ChatMessage[]
  hasMore?: boolean
}
