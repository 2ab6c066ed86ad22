import type { BridgeResult, Capability, LoadState, Query } from '../contract/records.ts'
import { boolean, type Checked, parser, text, variants } from '../contract/rules.ts'
import { accountSession } from '../contract/sessions.ts'

export interface ConversationListData {
  readonly connection: 'unknown' | 'connecting' | 'connected' | 'failed'
  readonly accountAvatarUrl?: string
  /** In the order in which they are shown. */
  readonly conversations: LoadState<readonly ConversationEntry[]>
}

export interface ConversationEntry {
  readonly id: string
  readonly kind: 'direct' | 'group' | 'privacy'
  readonly name: string
  readonly avatarUrl?: string
  readonly unread: number
  readonly groupId?: string
  readonly mentionedMe?: true
  readonly privacyMemberCount?: number
  readonly draftText?: string
  readonly muted: boolean
  readonly pinned: boolean
  readonly preview: EntryPreview | null
}

export interface EntryPreview {
  readonly text: string
  readonly mediaType?: 'image' | 'video' | 'voice' | 'file'
  readonly timestamp: number
  readonly failed: boolean
  readonly receipt?: 'sending' | 'sent' | 'read' | 'failed'
}

const target = { session: accountSession, conversationId: text(1, 256) }

const isCommand = variants('action', {
  'refresh-profile': target,
  'mark-read': target,
  hide: target,
  delete: target,
  'set-pinned': { ...target, value: boolean },
  'set-muted': { ...target, value: boolean },
})

const isRequest = variants('operation', {
  getSnapshot: {},
  subscribe: {},
  unsubscribe: {},
  perform: { command: isCommand },
})

export type ConversationCommand = Checked<typeof isCommand>
export type ConversationsRequest = Checked<typeof isRequest>
export const parseConversationsRequest = parser(isRequest)

export interface ConversationsClient extends Query<ConversationListData> {
  readonly capability: Capability
  perform(command: ConversationCommand): Promise<BridgeResult>
}
