/** The program's clients of the outside services. */
export {
  type AccountGateway,
  type BackupBlobs,
  type BackupGating,
  createAccountGateway,
  type DeviceMeta,
  loginBytes,
  publishBytes,
  replaceOpkBytes,
  replenishOpkBytes,
  revokeDeviceBytes,
  rotateSpkBytes,
} from './accounts/index.ts'
export { isClockRejection, type ServerClock } from './clock.ts'
export { type JsonClient, ServiceError } from './http/index.ts'
export { createMediaGateway, mediaKey } from './media.ts'
export {
  createMessageGateway,
  encodeCursor,
  type MessageGateway,
  type PulledMessage,
  type PullIndex,
  UNKNOWN_MSG_TYPE,
} from './messages.ts'
export { createPrekeyGateway, type PrekeyGateway } from './prekeys.ts'
export {
  classifyLightPushFailure,
  createRelayDiscovery,
  createRelaySelection,
  isPermanentLightPushFailure,
  type RelayDiscovery,
  type RelayRecord,
  verifyRelayRecord,
} from './relays/index.ts'
export { type SwarmLookup, withRouteSelfHeal } from './routing/index.ts'
export { createServiceClient, type ServiceClient, type ServicePorts } from './service-client.ts'
export { did16, proof, type SigningSession, type StorePorts, sign, u64BE } from './store/index.ts'
export {
  createThresholdClient,
  createThresholdDiscovery,
  DNS_RESOLVERS,
  type OidcGate,
  type ThresholdClient,
  type ThresholdNode,
  type WalletGate,
  type WalletSigner,
} from './threshold/index.ts'
