/** What happens to messages that did not open, and to the sessions that should have opened them. */
export {
  createInboundRecovery,
  type InboundRecovery,
  type RecoveryPorts,
} from './inbound-recovery.ts'
