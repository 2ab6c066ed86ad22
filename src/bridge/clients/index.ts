/** The bridge's ends of the channels, one for each feature. */
export { createDesktopClient } from './application.ts'
export { createChatClient, type PackedChatClient } from './chat.ts'
export { createConversationsClient } from './conversations.ts'
export { createMessagesClient } from './messages.ts'
export { createPairLoginClient } from './pair-login.ts'
export { type BridgeHost, openTransport, type Transport } from './transport.ts'
export { createWindowClient } from './window.ts'
