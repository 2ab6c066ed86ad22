/** The chats of groups. */
export { groupChatPart } from './group-chat-part.tsx'
export { groupThreads } from './group-threads.ts'
