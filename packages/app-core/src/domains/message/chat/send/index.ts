/** How messages leave: numbered, sealed for every device that may read them, and published. */
export { type ConversationClocks, createConversationClocks } from './conversation-clocks.ts'
export { assertWanted, type PublishPort, type SendOptions } from './outgoing.ts'
export {
  createPlaintextSender,
  type PlaintextSender,
  type PlaintextSenderPorts,
} from './plaintext-sender.ts'
export type { Trace } from './send-trace.ts'
export { SentFailure } from './sent-failure.ts'
export { createSequences, type Sequences } from './sequences.ts'
