/*
 * Asks before a conversation is deleted, by filling the shared delete dialog with its name and
 * texts.
 */
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import { DesktopDeleteDialog } from '../product-ui/index.ts'
import type { ConversationsText } from './conversations-text.ts'

interface ConversationDeleteDialogProps {
  /**
   * The id also leads back to the list: fallbackFocus names the button in the row with this
   * data-conversation-id. CSS.escape keeps a quote or backslash in an id from breaking that
   * selector.
   */
  target: Pick<ConversationEntry, 'id' | 'name'>
  canDelete: boolean
  labels: ConversationsText
  onConfirm: () => void
  onCancel: () => void
}

export const ConversationDeleteDialog = ({
  target: { id, name },
  canDelete,
  labels,
  onConfirm,
  onCancel,
}: ConversationDeleteDialogProps) => (
  <DesktopDeleteDialog
    targetKey={id}
    title={labels.deleteTitle}
    description={labels.deleteMessage(name)}
    cancelLabel={labels.cancelDelete}
    deleteLabel={labels.confirmDelete}
    canDelete={canDelete}
    fallbackFocus={`[data-conversation-id="${CSS.escape(id)}"] button`}
    onConfirm={onConfirm}
    onCancel={onCancel}
  />
)
