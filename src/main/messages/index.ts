/** One window's way into the account's messages. */
export { createMessages, type MessagesService } from './messages.ts'
export { createMessagesServer } from './messages-server.ts'
