/** One window's way into the account's messages. */
export { createChatServer } from './chat-server.ts'
export { type ChatPorts, createChatFeature } from './server.ts'
