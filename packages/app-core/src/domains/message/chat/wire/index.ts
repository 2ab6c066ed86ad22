/** One-to-one messages between the form that is sealed and opened and the form that travels. */
export { sealEnvelope as sealBytes } from '@quorl/crypto-app-sdk'
export { bytesToDid, initiateSession, sdkBundleToWire, wireBundleToSdk } from './bundle.ts'
export {
  drHeaderForDevice,
  findWrapHello,
  hasWrapForDevice,
  isOwnEcho,
  messageNotForDevice,
  wrapIndexForDevice,
} from './recipients.ts'
export { helloFromInit, initFromHello, type WrapTarget } from './wrap.ts'
