/** What a gateway to the stores is made of: routed calls, canonical bytes and their signature. */
export { createStoreCalls } from './calls.ts'
export { type PaymentDiagnostic, paymentError, paymentTrace } from './payment-trace.ts'
export type { SigningSession, StorePorts } from './ports.ts'
export {
  canonical,
  did16,
  didFromB64,
  didToB64,
  plainProof,
  proof,
  proofAt,
  sign,
  u64BE,
} from './signing.ts'
export { createStoreTransport, type StoreTransport } from './transport.ts'
