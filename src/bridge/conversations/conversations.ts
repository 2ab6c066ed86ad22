/*
 * Describes the conversation list and checks the requests made of it. The full list is packed
 * before it crosses and unpacked for the page, so rows that did not change are not sent again.
 * Commands go beside that path and answer only with success or a failure code.
 */
import { type PackedRows, packRows, unpackRows } from '../contract/packed-rows.ts'
import type { BridgeResult, Capability, LoadState, Query } from '../contract/records.ts'
import { boolean, type Checked, parser, text, variants } from '../contract/rules.ts'
import { accountSession } from '../contract/sessions.ts'

export interface ConversationListData {
  readonly connection: 'unknown' | 'connecting' | 'connected' | 'failed'
  readonly accountAvatarUrl?: string
  /** Nothing new is kept until there is room again. */
  readonly isDiskFull?: boolean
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
  /**
   * Present only when true; absence means no.
   */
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

/**
 * Shared by all commands. accountSession refuses a null account, so a command has to name one.
 */
const target = { session: accountSession, conversationId: text(1, 256) }

const isCommand = variants('action', {
  'refresh-profile': target,
  'mark-read': target,
  hide: target,
  delete: target,
  'set-pinned': { ...target, value: boolean },
  'set-muted': { ...target, value: boolean },
})

/**
 * No form has a handle, unlike the contact flows, and extra fields are refused: 'subscribe' with a
 * command beside it does not pass.
 */
const isRequest = variants('operation', {
  getSnapshot: {},
  subscribe: {},
  unsubscribe: {},
  perform: { command: isCommand },
})

export type ConversationCommand = Checked<typeof isCommand>
export const parseConversationsRequest = parser(isRequest)

interface Commands {
  readonly capability: Capability
  perform(command: ConversationCommand): Promise<BridgeResult>
}

export interface ConversationsClient extends Commands, Query<ConversationListData> {}

export type PackedList = PackedRows<ConversationListData, 'conversations'>

/** As the bridge has it: a row crosses again only when it has changed. */
export interface PackedConversationsClient extends Commands, Query<PackedList> {}

/**
 * Rows are compared by identity, so an unchanged entry must remain the same object. If revision 4
 * had a, b, c and revision 5 replaces only b, what crosses is since 4, head 1, tail 1 and the new
 * b. As isAskedFirst is false, a snapshot pushed before the first getSnapshot is sent too, with
 * all its rows.
 */
export const packConversations = (list: Query<ConversationListData>): Query<PackedList> =>
  packRows(list, 'conversations', { isAskedFirst: false })

/**
 * Each call makes an unpacker with its own memory of the last snapshot, which later changes build
 * on.
 */
export const unpackConversations = (client: PackedConversationsClient): ConversationsClient => ({
  capability: client.capability,
  perform: client.perform,
  ...unpackRows<'conversations', ConversationListData>(client, 'conversations'),
})
