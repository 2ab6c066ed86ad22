import {
  type ChatMessage,
  conversationOf,
  type MessageState,
  orderOfNewRow,
  withOwnRow,
} from '../timeline/index.ts'

export interface OwnRowPorts {
  nextId(): { id: string; sequence: number }
  writeMessage(convId: string, row: ChatMessage): void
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
