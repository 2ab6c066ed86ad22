/** This installation as a device of its accounts. */
export { createDeviceSession } from './create-device-session.ts'
export type { DeviceBundle } from './device-bundle.ts'
export {
  type DeviceSession,
  isSameDevice,
  type PrekeyPair,
  sessionAuthorizes,
  signedPrekeysOf,
} from './device-session.ts'
export {
  createDeviceEnrollment,
  type DeviceEnrollment,
  type DeviceEnrollmentPorts,
} from './enrollment.ts'
export { createInstallTag } from './install-tag.ts'
export { prepareZkMaterial, randomnessBytes, type ZkMaterial } from './login-material.ts'
export type {
  ClearOptions,
  DeviceRegistrationState,
  DeviceSessionManager,
  SaveOptions,
} from './manager.ts'
export { describeDevice, type InstallationPorts } from './new-device.ts'
export type { DeviceSessionPorts, PublicKeySnapshot } from './ports.ts'
export { createRemarkKey, type RemarkKeyStore } from './remark-key.ts'
export { createDeviceRemovalBindings, type DeviceRemovalPorts } from './removal-bindings.ts'
export {
  type CheckReason,
  createDeviceRemovalWatch,
  type DeviceBinding,
  type DeviceRemovalBindings,
  type DeviceRemovalWatch,
} from './removal-watch.ts'
