import type { DeviceBundle } from './device-bundle.ts'
import type { DeviceSession } from './device-session.ts'

/**
 * What the store says of this device. `pending`: it does not list the device yet, and a publish is
 * on its way or waits to be sent again. `evicted`: it dropped the device.
 */
export type DeviceRegistrationState = 'registered' | 'revoked' | 'pending' | 'evicted' | 'unknown'

export interface SaveOptions {
  /** A failed write fails the call. */
  readonly strict?: boolean
  /** False once the caller has given up: a suspended device then stays suspended. */
  canReactivate?(): boolean
}

export interface ClearOptions {
  readonly strict?: boolean
  /** Runs before the keys go, with the device's identity key, or null where there is no device. */
  beforeRemove?(ikPub: string | null): Promise<void>
}

/**
 * The devices that this installation is, one for each account, and which of them is in use. Reads
 * answer null or false where the storage fails.
 */
export interface DeviceSessionManager {
  /** Raised by every save of the device in use. */
  deviceSessionEpoch(): number
  subscribeDeviceSessionEpoch(listener: () => void): () => void
  subscribeDeviceSessionSaved(listener: (session: DeviceSession) => void): () => void

  /** The device in use. */
  loadDeviceSession(): Promise<DeviceSession | null>
  deviceSessionForDid(did: string): Promise<DeviceSession | null>
  hasDeviceSession(did: string): Promise<boolean>

  /** Takes a new or a recovered device into use. */
  saveDeviceSession(session: DeviceSession, options?: SaveOptions): Promise<void>
  activateDeviceSession(did: string): Promise<boolean>
  deactivateDeviceSession(): Promise<void>
  /** Keeps the keys, so that the account can come back as the same device. */
  suspendDeviceSessionForDid(did: string): Promise<void>
  clearDeviceSession(): Promise<void>
  clearDeviceSessionForDid(did: string, options?: ClearOptions): Promise<void>

  /** The suspended device, where the store still knows it. Saving this very object resumes it. */
  recoverSuspendedDevice(did: string): Promise<DeviceSession | null>
  isRecoveredSession(session: DeviceSession): boolean

  /**
   * Registers a new device, whose keys are stored first. False where the store did not take it:
   * `retryPendingPublish` then sends it again.
   */
  publishDevice(session: DeviceSession, bundle: DeviceBundle): Promise<boolean>
  retryPendingPublish(session: DeviceSession): Promise<void>
  selfDeviceState(session: DeviceSession): Promise<DeviceRegistrationState>
  /**
   * Tells the store that the device is in use, and rotates its signed prekey when that is due. Never
   * fails: false where the store could not be told.
   */
  refreshDeviceActive(): Promise<boolean>

  topUpOpksIfNeeded(session: DeviceSession): Promise<void>
  /** How many one-time prekeys the store holds afterwards. */
  replenishOpks(session: DeviceSession, count?: number): Promise<number>
  replaceOpksOnce(session: DeviceSession): Promise<void>
  rotateSpk(session: DeviceSession): Promise<void>
  maybeRotateSpk(session: DeviceSession): Promise<void>
}
