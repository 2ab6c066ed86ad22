/** Texts on their way, which outlive the program's end. */
export { createOutbox, type Outbox, type OutboxPorts } from './outbox.ts'
export { decodeOutboxPayload, type OutboxPayload } from './payload.ts'
export type {
  OutboxHoldInfo,
  OutboxItem,
  OutboxMedia,
  OutboxMessage,
  OutboxMessages,
  OutboxStore,
} from './ports.ts'
export { LONGEST_WAIT_MS } from './schedule.ts'
export {
  createMessageWireActions,
  type MessageWireActions,
  type MessageWirePorts,
} from './wire-actions.ts'
