/** How messages arrive: opened in order, journaled, and taken to where they belong. */
export type { JournalEntry, JournalStore, PendingInboundItem } from '../dependencies.ts'
export type { MyGroupsSyncHandler } from './account-sync.ts'
export { prepareDecryptor } from './decryptor.ts'
export { type DecryptorDeps, defaultDecryptorDeps } from './decryptor-deps.ts'
export {
  createInboundJournal,
  type InboundJournal,
  type JournalPorts,
  type MessageSource,
  receivedFrom,
} from './inbound-journal.ts'
export {
  HOPELESS,
  isCountable,
  isHeldUp,
  isHopeless,
  isSpentReceipt,
  isTerminal,
  retryDue,
} from './journal-policy.ts'
export { createMessageDispatcher, type DispatcherPorts } from './message-dispatcher.ts'
export { createOrderGate, type OrderGate } from './order-gate.ts'
export {
  type FailReason,
  isFrom,
  isReceipt,
  type ParsedMessage,
  parseReadable,
  type ReceivedMessage,
  sortByOrder,
} from './parsed-message.ts'
export { createPauses } from './pauses.ts'
export { giveUpOn, type LossPorts, type PlaceholderPort, placeOwed } from './placeholder.ts'
export {
  createRealtimeIngress,
  type IngressPorts,
  type RealtimeIngress,
} from './realtime-ingress.ts'
export {
  type BatchOptions,
  type BatchReceiver,
  createBatchReceiver,
} from './receive-batch.ts'
export { isSelfRevoked } from './revocation.ts'
export type { ReceiveTiming } from './timing.ts'
