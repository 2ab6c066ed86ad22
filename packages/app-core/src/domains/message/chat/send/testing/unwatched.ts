import type { PlaintextSenderPorts } from '../plaintext-sender.ts'

/** A sender whose account never changes, and whose steps nobody follows. */
export const UNWATCHED = {
  sameAccount: () => true,
  requestDeviceCheck() {},
  noteMessagePublish() {},
  hangupTrace: () => undefined,
  inviteTrace: () => undefined,
  receiptTrace: () => () => {},
} satisfies Partial<PlaintextSenderPorts>
