/** This installation as a device of its accounts. */
export type { DeviceBundle } from './device-bundle.ts'
export {
  type DeviceSession,
  type PrekeyPair,
  sessionAuthorizes,
  signedPrekeysOf,
} from './device-session.ts'
export type {
  ClearOptions,
  DeviceRegistrationState,
  DeviceSessionManager,
  SaveOptions,
} from './manager.ts'
