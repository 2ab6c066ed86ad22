import { type ChatMessage, type Conversation, rowOf } from '@quorl/app-core/domains/message'
import type { ChatMessageView, ReplyQuote } from '../../../../bridge/chat/index.ts'
import { messageView } from './message-view.ts'

export const authorOf = ({ fromMe }: ChatMessage, peerName: string): string =>
  fromMe ? '你' : peerName

/**
 * What the page shows of a conversation's messages. Each key that the user presses asks for it, so a
 * message that did not change keeps its record, and so does the list.
 */
export function createMessageViews() {
  const views = new WeakMap<ChatMessage, ChatMessageView>()
  let last: {
    readonly rows: readonly ChatMessage[]
    readonly peerName: string
    readonly shown: readonly ChatMessageView[]
  }

  return (conversation: Conversation, peerName: string): readonly ChatMessageView[] => {
    const { messages: rows } = conversation
    if (last?.rows === rows && last.peerName === peerName) return last.shown

    function authorOfLoaded(messageId: string): string | undefined {
      const row = rowOf(conversation, messageId)
      return row && authorOf(row, peerName)
    }
    function isCurrent({ messageId, author, available }: ReplyQuote): boolean {
      const loaded = authorOfLoaded(messageId)
      return available ? loaded === author : loaded === undefined
    }
    function viewOf(row: ChatMessage): ChatMessageView {
      const known = views.get(row)
      if (known && (!known.reply || isCurrent(known.reply))) return known
      const view = messageView(row, authorOfLoaded)
      views.set(row, view)
      return view
    }

    last = { rows, peerName, shown: rows.map(viewOf) }
    return last.shown
  }
}
