/*
 * Holds on to projected records between calls, so that an unchanged row yields the very same
 * object. `show` compares the array of rows, the version of the names and the stale hooks with the
 * last call; when one of them differs it walks the rows, reuses the records that still hold and
 * projects the others. Records with hooks are also kept in `last.bound`, so that they can be
 * released once they are replaced, their row is gone or the views are closed.
 */
import { type ChatMessage, rowOf } from '@quorl/app-core/domains/message'
import type { ChatMessageView, ReplyQuote } from '../../../../bridge/chat/index.ts'
import type { MessageName, MessageNames } from '../../../account/data/index.ts'
import type { ProjectBody } from './message-body.ts'
import { projectChatMessage, type ShownMessage } from './message-view.ts'
import type { OpenConversation } from './thread-feature.ts'
import type { ThreadKind } from './thread-kind.ts'

type Kind = Pick<ThreadKind<unknown, unknown>, 'isShown' | 'authorOf' | 'namesVersion'>

/**
 * What the page shows of a conversation's messages. Each key that the user presses asks for it, so a
 * message that did not change keeps its record, and so does the list.
 */
export function createMessageViews(
  kind: Kind,
  bodies: readonly ProjectBody[],
  { idOf, shownAs }: Pick<MessageNames, 'idOf' | 'shownAs'>,
) {
  // Keyed by the row object itself: a changed message has to arrive as a new object, or its old
  // record would be reused.
  const known = new WeakMap<ChatMessage, ShownMessage>()
  let last: {
    readonly rows: readonly ChatMessage[]
    readonly names: unknown
    readonly views: readonly ChatMessageView<MessageName>[]
    /** Those whose body hangs on more than the row. They are few. */
    readonly bound: ReadonlyMap<ChatMessage, ShownMessage>
  } = { rows: [], names: undefined, views: [], bound: new Map() }

  function release(kept: typeof last.bound): void {
    for (const [row, message] of last.bound) {
      if (kept.get(row) === message) continue
      message.release?.()
      // A row that is still shown has its new record in `known` by now. Only a row that is gone is
      // forgotten, so that a released record cannot come back with it.
      if (!kept.has(row)) known.delete(row)
    }
  }

  return {
    show(open: OpenConversation): readonly ChatMessageView<MessageName>[] {
      const { conversation } = open
      const { messages: rows } = conversation
      const names = kind.namesVersion(open)
      const isStale = [...last.bound.values()].some(({ isStale }) => isStale?.())
      if (last.rows === rows && last.names === names && !isStale) return last.views

      function authorOfLoaded(messageId: string): string | undefined {
        const row = rowOf(conversation, idOf(messageId))
        return row && kind.isShown(row, conversation) ? kind.authorOf(row, open) : undefined
      }
      function isCurrent({ messageId, author, available }: ReplyQuote): boolean {
        if (shownAs(messageId) !== messageId) return false
        const loaded = authorOfLoaded(messageId)
        // A loaded quote needs the same author as before, and a missing one must still be missing.
        return available ? loaded === author : loaded === undefined
      }
      function messageOf(row: ChatMessage): ShownMessage {
        const earlier = known.get(row)
        const reply = earlier?.view.reply
        const isNamed = earlier?.view.id === shownAs(row.id)
        if (earlier && isNamed && !earlier.isStale?.() && (!reply || isCurrent(reply))) {
          return earlier
        }
        const message = projectChatMessage(row, bodies, authorOfLoaded, shownAs)
        known.set(row, message)
        return message
      }

      const bound = new Map<ChatMessage, ShownMessage>()
      const views = rows.flatMap((row) => {
        if (!kind.isShown(row, conversation)) return []
        const message = messageOf(row)
        if (message.isStale || message.release) bound.set(row, message)
        return message.view
      })
      // Has to run before `last` is replaced, because it walks the bound records of the previous
      // call.
      release(bound)
      last = { rows, names, views, bound }
      return views
    },

    close: () => release(new Map()),
  }
}
