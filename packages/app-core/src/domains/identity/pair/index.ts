/** How a signed-in device lets this installation in by a QR code, or is asked to let another in. */
export {
  decodePairAppData,
  decodePairData,
  encodePairAppData,
  type RecoveryKey,
} from './app-data.ts'
export {
  createPairAuthorization,
  type PairAuthorizationPorts,
  type PairedDevice,
} from './authorization.ts'
export {
  decodePairMessage,
  type PairChannelMessage,
  type PairTransport,
  pairTopic,
  publishPairChannel,
  publishPairMessage,
  subscribePairMessage,
} from './channel.ts'
export { createPairEndorsement, type PairEndorsementPorts } from './endorsement.ts'
export { PairReceiver, type PairReceiverPorts } from './receiver.ts'
export {
  createPairSessionManager,
  type PairSessionManager,
  type PendingPair,
  type RequestingOffer,
  requestsRecoveryKey,
} from './session.ts'
