/** The messages of the signed-in account, between the network and its timeline. */
export { createMessagePipeline, type MessagePipeline } from './message-pipeline.ts'
