/*
 * Draws the row menu and the delete question from the view store. The store keeps only the
 * conversation's id for each, and the row is looked up in the latest list at every draw. What they
 * show is therefore current, and they vanish once their row has left the list.
 */
import {
  actionAvailability,
  ConversationContextMenu,
  ConversationDeleteDialog,
} from '../conversations/index.ts'
import { latest, useStore } from '../state/index.ts'
import { LABELS } from './conversation-column.tsx'
import type { OpenWorkspace } from './open-workspace.ts'

export function ConversationMenu({ workspace }: { workspace: OpenWorkspace }) {
  const { conversations, conversationMenu } = useStore(workspace.view)
  const row = latest(conversations)?.find(({ id }) => id === conversationMenu?.id)
  return (
    conversationMenu &&
    row && (
      <ConversationContextMenu
        key={row.id}
        row={row}
        availability={actionAvailability(conversations)}
        anchor={conversationMenu.anchor}
        labels={LABELS}
        onAction={(action) => void workspace.performAction(row.id, action)}
        onRequestDelete={() => workspace.requestDelete(row.id)}
        onClose={workspace.closeConversationMenu}
      />
    )
  )
}

export function DeleteDialog({ workspace }: { workspace: OpenWorkspace }) {
  // Availability is worked out again while the question is open, so deleting can become impossible
  // before the user confirms.
  const { conversations, deletingId } = useStore(workspace.view)
  const row = latest(conversations)?.find(({ id }) => id === deletingId)
  return (
    row && (
      <ConversationDeleteDialog
        target={row}
        canDelete={actionAvailability(conversations).delete}
        labels={LABELS}
        onConfirm={() => workspace.confirmDelete(row.id)}
        onCancel={workspace.cancelDelete}
      />
    )
  )
}
