/*
 * Carries out what is chosen for a conversation, reading from and writing to one shared view
 * store. Menu and delete question are fields of that store, so opening or closing them is an
 * update; a confirmed delete goes on to performAction, which sends the command and hands a refusal
 * to `fail`.
 */
import type { ConversationCommand, ConversationsClient } from '../../bridge/conversations/index.ts'
import type { ErrorCode } from '../../bridge/index.ts'
import { actionAvailability, type ConversationAction } from '../conversations/index.ts'
import type { MenuAnchor } from '../product-ui/index.ts'
import { type createStore, latest } from '../state/index.ts'
import type { WorkspaceView } from './workspace-view.ts'

/** What the user does with a conversation from its row. How it ends shows in the next list. */
export function createConversationActions(
  view: ReturnType<typeof createStore<WorkspaceView>>,
  client: ConversationsClient,
  fail: (code: ErrorCode) => void,
) {
  async function performAction(conversationId: string, action: ConversationAction): Promise<void> {
    const { conversations, session } = view.get()
    const row = latest(conversations)?.find(({ id }) => id === conversationId)
    // The list may have changed since the menu was drawn, so row, session and availability are
    // checked again.
    if (!row || !session || !actionAvailability(conversations)[action]) return

    const target = { session, conversationId }
    let command: ConversationCommand
    // A toggle is sent as the wanted value, taken from the listed row: a pinned row sends false.
    if (action === 'toggle-pin') command = { ...target, action: 'set-pinned', value: !row.pinned }
    else if (action === 'toggle-mute') {
      command = { ...target, action: 'set-muted', value: !row.muted }
    } else command = { ...target, action }

    // Read before leaveChat clears them, to be put back if the command fails.
    const { selectedId, unlisted } = view.get()
    const closes = selectedId === conversationId && (action === 'hide' || action === 'delete')
    // Before it is gone: an open chat would tell that it has failed.
    if (closes) leaveChat(conversationId)
    const answer = await client.perform(command)
    if (answer.ok) return
    fail(answer.error.code)
    const now = view.get()
    // Time has passed since the command was sent. The chat returns only if the session is the same
    // and the user has opened no other chat meanwhile.
    if (closes && now.session === session && now.selectedId === undefined) {
      view.update({ selectedId, unlisted, openings: 0 })
    }
  }

  function leaveChat(conversationId: string): void {
    if (view.get().selectedId === conversationId) {
      view.update({ selectedId: undefined, unlisted: undefined })
    }
  }

  return {
    performAction,
    /** Closes it if it is the one that is open. */
    leaveChat,

    openConversationMenu(id: string, anchor: MenuAnchor): void {
      if (view.get().conversations.status === 'ready') {
        view.update({ conversationMenu: { id, anchor } })
      }
    },
    closeConversationMenu: () => view.update({ conversationMenu: undefined }),

    requestDelete: (deletingId: string) => view.update({ deletingId }),
    cancelDelete: () => view.update({ deletingId: undefined }),
    confirmDelete(id: string): void {
      view.update({ deletingId: undefined })
      void performAction(id, 'delete')
    },
  }
}
