/** The chats of groups, and what was shared there. */
export { createGroupChats, type GroupChatPorts, type GroupChats } from './feature.ts'
