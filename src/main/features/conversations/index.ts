/** The list of conversations, as the page follows and changes it. */
export { listedConversationPref } from './conversation-list.ts'
export { createConversationsFeature } from './server.ts'
