/** The chat of one conversation. */
export { ChatHeader } from './chat-header.tsx'
export type { ChatPlace } from './chat-place.ts'
export { WorkspaceMessages } from './workspace-messages.tsx'
