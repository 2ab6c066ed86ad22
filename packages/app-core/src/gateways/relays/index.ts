/** The relays: where they are, which is the best, and what their refusals mean. */
export { createRelayDiscovery, type RelayDiscovery, type RelayDiscoveryPorts } from './discovery.ts'
export {
  classifyLightPushFailure,
  isPermanentLightPushFailure,
  type LightPushFailureKind,
} from './light-push-failure.ts'
export { verifyRelayRecord } from './record-signature.ts'
export { type RelayRecord, restToUrl } from './records.ts'
export { createRelaySelection } from './selection.ts'
export type { RelaySelector } from './selector.ts'
