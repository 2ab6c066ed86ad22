/** The list of conversations, as the page follows and changes it. */
export { projectConversations } from './conversation-list.ts'
export { createConversationsFeature } from './server.ts'
