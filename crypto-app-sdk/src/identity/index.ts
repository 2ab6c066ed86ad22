/** The keys of accounts and devices, and what an account signs about its devices. */
export {
  type DeviceCert,
  type DeviceIdentity,
  signDeviceCert,
  verifyDeviceCert,
} from './device-cert.ts'
export {
  buildPreKeyBundle,
  DEFAULT_OPK_COUNT,
  type DeviceKeys,
  generateDeviceKeys,
  type PreKeyBundle,
  verifyPreKeyBundle,
  verifySpkSig,
} from './device-keys.ts'
export {
  type Grant,
  type ProxySignedRequest,
  signGrant,
  verifyGrant,
  verifyProxySignature,
} from './grant.ts'
export {
  generateAccountIk,
  generateSignerKey,
  holds,
  signPayload,
  verifyPayloadSig,
  wipeAccountIk,
} from './signing.ts'
