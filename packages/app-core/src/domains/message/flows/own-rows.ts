import { coreLog } from '../../../lib/index.ts'
import {
  type ChatMessage,
  type Conversation,
  conversationOf,
  type MessageState,
  orderOfNewRow,
  withOwnRow,
} from '../timeline/index.ts'

export interface OwnRowPorts {
  nextId(): { id: string; sequence: number }
  writeMessage(convId: string, row: ChatMessage): void
}

/** With a line for it in the log, the end of its send can be told from one that hangs. */
export function traceNewRow(
  { id: convId, groupId, kind }: Conversation,
  { id, ts, order }: ChatMessage,
): void {
  coreLog().trace('tx.new', {
    id,
    conv: convId.slice(0, 8),
    kind: !groupId ? '1v1' : kind === 'privacy' ? 'privacy' : 'group',
    ts,
    ol: order?.l,
  })
}

/** Puts what the user has just written below all that is shown. Nothing where there is no such chat. */
export function insertOwnRow(
  state: MessageState,
  { nextId, writeMessage }: OwnRowPorts,
  convId: string,
  row: Omit<ChatMessage, 'id' | 'fromMe' | 'order'>,
): ChatMessage | undefined {
  const conversation = conversationOf(state, convId)
  if (!conversation) return
  const { id, sequence } = nextId()
  const order = orderOfNewRow(conversation, row.ts, sequence)
  const own: ChatMessage = { id, fromMe: true, order, ...row }
  state.replace(convId, (latest) => withOwnRow(latest, own))
  writeMessage(convId, own)
  state.persistConversation(convId)
  return own
}
