import { useStore } from '../state/index.ts'
import type { ChatLayer, OpenChat } from './open-chat.ts'
import { isMessage, type MessageRow, type ThreadRow } from './thread-page.ts'

/** The message that a layer was opened for, for as long as it is in the chat. */
export function useOpenedMessage({ opened, thread }: OpenChat, layer: ChatLayer) {
  const open = useStore(opened)[layer]
  const { blocks = [] } = useStore(thread.view)
  if (!open) return undefined
  const { messageId, anchor } = open
  const isMeant = (row: ThreadRow): row is MessageRow => isMessage(row) && row.id === messageId
  for (const { rows } of blocks) {
    const message = rows.find(isMeant)
    if (message) return { message, anchor }
  }
}
