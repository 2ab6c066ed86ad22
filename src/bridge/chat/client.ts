/*
 * Gives the page its two chat clients, which have separate channels but share the capability given
 * for messages.
 */
import type { BridgeWorld } from '../clients/world.ts'
import { createChatClient } from './chat-client.ts'
import { createMessagesClient } from './messages-client.ts'

export type { PackedChatClient } from './chat-client.ts'

export const exposeChat = ({ open, given }: BridgeWorld) => ({
  desktopChat: createChatClient(open('chat'), given('messages')),
  desktopMessages: createMessagesClient(open('messages'), given('messages')),
})
