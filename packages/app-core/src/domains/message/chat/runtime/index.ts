/** The engine as a whole: it starts, stops and catches up, for whichever account is signed in. */
export { createMessageDeps, type MessageDeps, type MessagePorts } from '../dependencies.ts'
export type { CallSignalHandler } from './account-calls.ts'
export type { AccountGroups } from './account-groups.ts'
export type { CallEvent, CallPorts, InboundCallSignal, SignalingPorts } from './call-ports.ts'
export { createMessageEngine, type EnginePorts, type MessageEngine } from './engine.ts'
export { createGroupState, type GroupState, type GroupStatePorts } from './group-state.ts'
export type { HostPorts } from './host-ports.ts'
export { createPullCursors } from './pull-cursors.ts'
export type { Leave } from './reactions.ts'
export { createRelayRuntime, type RelayService } from './relay-runtime.ts'
export type { Route } from './route.ts'
export type {
  ConversationRef,
  SenderSlots,
  SentMessage,
  TextSendOptions,
} from './senders.ts'
export type { RealtimeTransport } from './waku-link.ts'
