/** The list of conversations, as the page follows and changes it. */
export { createConversationsFeature } from './server.ts'
