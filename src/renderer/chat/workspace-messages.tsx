import { useController } from '../state/index.ts'
import type { ChatPlace } from './chat-place.ts'
import { MessagesPane } from './messages-pane.tsx'
import { painted } from './painted.ts'
import { createThread } from './thread.ts'

/** The chat of the conversation that the workspace has selected. */
export function WorkspaceMessages(place: ChatPlace) {
  const control = useController(() => createThread(place, painted))
  return control && <MessagesPane {...place} control={control} />
}
