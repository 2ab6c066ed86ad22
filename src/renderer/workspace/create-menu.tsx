/*
 * Shows the create menu at the anchor kept in the view, and nothing without one. The kinds from
 * createKindsOf serve twice, as what is available and as the functions that a choice runs.
 */
import { ConversationCreateMenu } from '../conversations/index.ts'
import { useStore } from '../state/index.ts'
import { LABELS } from './conversation-column.tsx'
import { createKindsOf, type OpenWorkspace } from './open-workspace.ts'

export function CreateMenu({ workspace }: { workspace: OpenWorkspace }) {
  const { createMenu } = useStore(workspace.view)
  const kinds = createKindsOf(workspace)
  return (
    createMenu && (
      <ConversationCreateMenu
        anchor={createMenu}
        availability={kinds}
        labels={LABELS}
        onCreate={(kind) => kinds[kind]?.()}
        onClose={workspace.closeCreateMenu}
      />
    )
  )
}
