/** The messages of the signed-in account, between the network and its timeline. */
export { createEngineStorage } from './engine-storage.ts'
export { createMessagePipeline, type MessagePipeline } from './message-pipeline.ts'
export type { AccountPart, AccountParts, PartPorts } from './part.ts'
export { createTextMessages, type Senders, type TimelineAnswers } from './text-messages.ts'
