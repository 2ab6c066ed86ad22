import type { AppCore } from '@quorl/app-core/api'
import type { RowId } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'

/** On this device only. What can be done at once is done when it returns. */
export function deleteRows(
  { messages }: AppCore,
  conversationId: string,
  rowIds: readonly RowId[],
): void | Promise<void> {
  const { getConversation, deleteMessagesLocal, loadOlderMessages } = messages
  const isDeleted = new Set<string>(rowIds)

  /** Without any row, a chat leaves the list and knows no way to its older messages. */
  function leavesNothing(): boolean {
    const conversation = getConversation(conversationId)
    return (
      conversation?.hasMore === true && conversation.messages.every(({ id }) => isDeleted.has(id))
    )
  }

  async function loadFirst(): Promise<void> {
    await loadOlderMessages(conversationId)
    if (leavesNothing()) throw new DesktopSessionError('ERR_MESSAGES_LOAD')
    deleteMessagesLocal(conversationId, rowIds)
  }

  return leavesNothing() ? loadFirst() : deleteMessagesLocal(conversationId, rowIds)
}
