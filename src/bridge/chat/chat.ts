import { onHandle } from '../contract/handle-requests.ts'
import type { BridgeResult, Capability, CommandReceipt, Query } from '../contract/records.ts'
import {
  boolean,
  type Checked,
  either,
  id,
  ids,
  integer,
  nothing,
  oneOf,
  parser,
  plainText,
  record,
  text,
  variants,
} from '../contract/rules.ts'
import { isChatSession } from '../contract/sessions.ts'
import { CAPTION_MAX_LENGTH } from './attachments.ts'
import type { ThreadSnapshot } from './thread.ts'

/** What can be done in a chat of any kind, by action. */
export const CHAT_COMMANDS = {
  'set-text': { text: text(0, 500_000) },
  'submit-composer': {},
  'cancel-composer': {},
  'begin-edit': { messageId: id },
  'begin-reply': { messageId: id },
  copy: { messageId: id },
  'retry-message': { messageId: id },
  'delete-local': { messageId: id },
  'set-reaction': { messageId: id, emoji: plainText(1, 64), selected: boolean },
  'load-older': { cursor: id },
  select: { messageIds: ids },
  'cancel-selection': {},
  'request-delete': {},
  'cancel-delete': {},
  'confirm-delete': {},
  'begin-forward': { messageIds: ids },
  'submit-forward': { targetIds: ids },
  'retry-forward': { batchId: id },
  'close-forward': {},
  'stage-attachments': { selectionId: id },
  'set-caption': { text: plainText(0, CAPTION_MAX_LENGTH) },
  'submit-attachments': {},
  'close-attachments': {},
  'cancel-attachments': {},
  download: { assetId: id, intent: oneOf('open', 'save-as', 'background') },
  'cancel-download': { assetId: id },
  'reveal-file': { assetId: id },
  'save-as': { assetId: id },
  'open-external': { assetId: id },
  preview: { assetId: id },
  'retry-preview': { assetId: id },
  'step-media': { direction: oneOf('previous', 'next') },
  'set-playing': { playing: boolean },
  seek: { positionMs: integer(0) },
  'close-viewer': {},
}

export const validCommand = variants('action', CHAT_COMMANDS)

export const isChatTargetQuery = record({
  source: oneOf('recent', 'contacts'),
  query: text(0, 4096),
  cursor: either(nothing, id),
})

export const isScope = record({ session: isChatSession, conversationId: id })

const isRequest = variants('op', {
  open: { scope: isScope },
  ...onHandle(validCommand),
  targets: { handle: id, input: isChatTargetQuery },
})

export type ChatScope = Checked<typeof isScope>
export type ThreadCommand = Checked<typeof validCommand>
export type TargetQuery = Checked<typeof isChatTargetQuery>
export type ChatRequest = Checked<typeof isRequest>
export const parseChatRequest = parser(isRequest)

/** Whether the command is answered only at its end. Until then others may be sent. */
export const isAnsweredAtEnd = ({ action }: { readonly action: string }): boolean =>
  action === 'submit-attachments'

/** Where a message can go to: a conversation, or a contact with whom there is none yet. */
export interface ForwardTarget {
  readonly id: string
  /** Under which a contact was listed before there was a chat, and can still be meant. */
  readonly formerId?: string
  readonly name: string
  readonly kind: 'direct' | 'group' | 'privacy'
  /** Whether something can be sent there now. */
  readonly selectable: boolean
  readonly avatarUrl?: string
}

export interface TargetPage {
  readonly items: readonly ForwardTarget[]
  readonly nextCursor: string | null
}

/** An open conversation of whatever kind. Its calls never reject. */
export interface ThreadHandle<Snapshot, Command> extends Query<Snapshot> {
  readonly scope: ChatScope
  execute(input: {
    readonly requestId: string
    readonly command: Command
  }): Promise<BridgeResult<CommandReceipt>>
  targets(input: TargetQuery): Promise<BridgeResult<TargetPage>>
  close(): void
}

/** A one-to-one conversation. */
export type ChatThreadHandle = ThreadHandle<ThreadSnapshot, ThreadCommand>

export interface ChatClient {
  readonly capability: Capability
  open(scope: ChatScope): Promise<BridgeResult<ChatThreadHandle>>
}
