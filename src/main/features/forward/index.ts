/** Sends what was written in one chat to others. */
export { type ChatForward, createChatForward, type ForwardPorts } from './chat-forward.ts'
export { createForwarding } from './forwarding.ts'
