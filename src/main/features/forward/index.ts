/** Sends what was written in one chat to others. */
export { createChatForward, type ForwardBatch } from './chat-forward.ts'
export { createForwarding } from './forwarding.ts'
