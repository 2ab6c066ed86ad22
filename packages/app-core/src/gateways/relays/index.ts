/** The relays: where they are, which is the best, and what their refusals mean. */
export { createRelayDiscovery } from './discovery.ts'
export {
  classifyLightPushFailure,
  isPermanentLightPushFailure,
} from './light-push-failure.ts'
export { verifyRelayRecord } from './record-signature.ts'
export type { RelayRecord } from './records.ts'
export { createRelaySelection } from './selection.ts'
