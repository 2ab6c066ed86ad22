/** The chat of one conversation. */
export { ChatHeader } from './chat-header.tsx'
export { WorkspaceMessages } from './workspace-messages.tsx'
