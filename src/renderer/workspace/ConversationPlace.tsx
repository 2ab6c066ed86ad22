/*
 * Fills the place beside the list while no chat is selected. Without any rows it draws nothing
 * until the list is ready, since only then is it known to be empty.
 */
import { ConversationsEmptyState, latest } from '../conversations/index.ts'
import { LABELS } from './ConversationColumn.tsx'
import { selectedChat, type WorkspaceView } from './workspace.ts'

interface ConversationPlaceProps {
  view: WorkspaceView
}

export function ConversationPlace({ view }: ConversationPlaceProps) {
  const { conversations } = view
  if (selectedChat(view)) return null
  const count = latest(conversations)?.length ?? 0
  const isEmpty = conversations.status === 'ready' && count === 0
  return (isEmpty || count > 0) && <ConversationsEmptyState empty={isEmpty} labels={LABELS} />
}
