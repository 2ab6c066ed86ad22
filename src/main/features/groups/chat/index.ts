/** The chats of groups, and what was shared there. */
export { createGroupChats } from './feature.ts'
