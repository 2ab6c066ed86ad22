/** The engine as a whole: it starts, stops and catches up, for whichever account is signed in. */
export { createMessageDeps, type MessageDeps, type MessagePorts } from '../dependencies.ts'
export type { AccountCalls, AccountGroups } from './account-parts.ts'
export { createMessageEngine, type EnginePorts, type MessageEngine } from './engine.ts'
export type { HostPorts } from './host-ports.ts'
export { createRelayRuntime, type RelayService } from './relay-runtime.ts'
export type {
  ConversationRef,
  Route,
  SenderSlots,
  SentMessage,
  TextSendOptions,
} from './senders.ts'
export type { RealtimeTransport } from './waku-link.ts'
