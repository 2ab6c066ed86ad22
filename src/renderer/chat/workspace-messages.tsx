import type { ChatPlace } from '../chat-place.ts'
import { useController } from '../state/index.ts'
import { MessagesPane } from './messages-pane.tsx'
import { createThread } from './thread.ts'

/** The chat of the conversation that the workspace has selected. */
export function WorkspaceMessages(place: ChatPlace) {
  const control = useController(() => createThread(place))
  return control && <MessagesPane {...place} control={control} />
}
