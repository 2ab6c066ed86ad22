import { useStore } from '../state/index.ts'
import type { ChatLayer, OpenChat } from './open-chat.ts'
import { isMessage } from './thread-page.ts'

/** The message that a layer was opened for, for as long as it is in the chat. */
export function useOpenedMessage({ opened, thread }: OpenChat, layer: ChatLayer) {
  const open = useStore(opened)[layer]
  const { blocks } = useStore(thread.view)
  if (!open) return undefined
  const rows = blocks?.flatMap((block) => block.rows)
  const message = rows?.find(({ id }) => id === open.messageId)
  return message && isMessage(message) ? { message, anchor: open.anchor } : undefined
}
