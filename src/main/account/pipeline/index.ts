/** The messages of the signed-in account, between the network and its timeline. */
export { createEngineStorage } from './engine-storage.ts'
export { createMessagePipeline, type MessagePipeline } from './message-pipeline.ts'
export type { AccountPart, PartPorts } from './part.ts'
export { createTextMessages, type Senders } from './text-messages.ts'
export { type AccountTransferWork, createAccountTransferWork } from './transfer-work.ts'
