/** Groups and privacy groups. */
export { type GroupChatRequest, type GroupCommand, parseGroupChatRequest } from './group-chat.ts'
