/*
 * Lays the forward dialog over an open chat for as long as its page has a forward that is not
 * closed. The thread supplies the state and the targets, and also executes the commands.
 */
import type { OpenChat } from '../chat/index.ts'
import { useStore } from '../state/index.ts'
import type { CreateWorkspacePart } from '../workspace/index.ts'
import { ChatForwardDialog } from './chat-forward-dialog.tsx'

function Forward({ chat: { thread } }: { chat: OpenChat }) {
  const { page } = useStore(thread.view)
  if (!page || page.forward.status === 'closed') return null
  return <ChatForwardDialog forward={page.forward} thread={thread} run={thread.execute} />
}

/** Forwards the messages of whatever chat is open. */
export const forwardPart: CreateWorkspacePart = () => ({
  chat: () => ({ layers: { forward: Forward } }),
})
