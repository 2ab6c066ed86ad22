import { type ChatMessage, rowOf } from '@quorl/app-core/domains/message'
import type { ChatMessageView } from '../../../../bridge/chat/index.ts'
import type { ProjectBody } from './message-body.ts'
import { projectChatMessage, type ShownMessage } from './message-view.ts'
import type { OpenConversation } from './thread-feature.ts'
import type { ThreadKind } from './thread-kind.ts'

/**
 * What the page shows of a conversation's messages. Each key that the user presses asks for it, so a
 * message that did not change keeps its record, and so does the list.
 */
export function createMessageViews(
  { isShown, authorOf }: Pick<ThreadKind<unknown, unknown>, 'isShown' | 'authorOf'>,
  bodies: readonly ProjectBody[],
) {
  const known = new WeakMap<ChatMessage, ShownMessage>()
  /** Those that do not hang on their row alone. */
  let bound = new Map<ChatMessage, ShownMessage>()
  let rows: readonly ChatMessage[] | undefined
  let views: readonly ChatMessageView[] = []
  let open: OpenConversation

  function authorOfLoaded(messageId: string): string | undefined {
    const row = rowOf(open.conversation, messageId)
    return row && isShown(row, open.conversation) ? authorOf(row, open) : undefined
  }

  function messageOf(row: ChatMessage): ShownMessage {
    const earlier = known.get(row)
    if (earlier && !earlier.isStale?.()) return earlier
    const message = projectChatMessage(row, bodies, authorOfLoaded)
    known.set(row, message)
    return message
  }

  function isAnyStale(): boolean {
    for (const { isStale } of bound.values()) if (isStale?.()) return true
    return false
  }

  function keepBound(next: typeof bound): void {
    for (const [row, message] of bound) {
      if (next.get(row) === message) continue
      message.release?.()
      if (!next.has(row)) known.delete(row)
    }
    bound = next
  }

  return {
    show(next: OpenConversation): readonly ChatMessageView[] {
      open = next
      const { conversation } = open
      if (rows === conversation.messages && !isAnyStale()) return views
      rows = conversation.messages
      const now: typeof bound = new Map()
      views = rows.flatMap((row) => {
        if (!isShown(row, conversation)) return []
        const message = messageOf(row)
        if (message.isStale || message.release) now.set(row, message)
        return message.view
      })
      keepBound(now)
      return views
    },

    close: () => keepBound(new Map()),
  }
}
