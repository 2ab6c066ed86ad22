/** Calls: what tells of them, how they ended, and the rows that they leave in conversations. */
export { type CallGateInput, callGateVerdict } from './call-gate.ts'
export {
  type CallRecord,
  type CallTimelinePorts,
  callOf,
  createCallTimeline,
} from './call-timeline.ts'
export { createCallEventIngressModule } from './event-ingress.ts'
export { createMeetingAnswers, type MeetingAnswers } from './meeting-answers.ts'
export { createCallRefLinkModule } from './ref-links.ts'
export { createSignalingModule, type SignalingClient } from './signaling-client.ts'
export { mergeTerminal, type TerminalObservation, validTerminal } from './terminal.ts'
export { createCallTerminalStoreModule } from './terminal-store.ts'
