import { randomUUID } from 'node:crypto'
import type { AppCore } from '@quorl/app-core/api'
import type { Conversation } from '@quorl/app-core/domains/message'
import type { ErrorCode } from '@quorl/app-core/lib'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { CreateThreadFeature } from './thread-feature.ts'

/** Leads from the messages that are shown to older ones. A cursor is good for one page. */
export function createPaging(staleCode: ErrorCode) {
  let cursor: string | null = null
  let oldest: string | undefined

  return {
    /** For what is shown now; null where there is nothing older. */
    cursorFor({ messages: [first], hasMore }: Conversation): string | null {
      if (!first || !hasMore) cursor = null
      else if (cursor === null || first.id !== oldest) cursor = randomUUID()
      oldest = first?.id
      return cursor
    },

    /** A cursor that is not the current one is refused at once; the answer is for the loading. */
    loadOlder(
      { getConversation, loadOlderMessages }: AppCore['messages'],
      conversationId: string,
      given: string,
    ): Promise<void> {
      const first = getConversation(conversationId)?.messages[0]?.id
      if (given !== cursor || first !== oldest) throw new DesktopSessionError(staleCode)

      async function load(): Promise<void> {
        await loadOlderMessages(conversationId)
        const after = getConversation(conversationId)
        const isStuck = after?.hasMore && after.messages[0]?.id === first
        if (isStuck) throw new DesktopSessionError('ERR_MESSAGES_LOAD')
      }
      return load()
    },
  }
}

export const createHistory: CreateThreadFeature = ({ core, scope }) => {
  const paging = createPaging('ERR_CURSOR_INVALID')
  return {
    view: ({ conversation }) => ({ olderCursor: paging.cursorFor(conversation) }),
    commands: {
      'load-older': ({ cursor }) => paging.loadOlder(core.messages, scope.conversationId, cursor),
    },
  }
}
