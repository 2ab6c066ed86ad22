/** The chat of one conversation. */
export { ChatHeader } from './ChatHeader.tsx'
export { WorkspaceMessages } from './WorkspaceMessages.tsx'
