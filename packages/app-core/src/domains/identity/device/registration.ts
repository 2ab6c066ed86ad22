import { type DeviceMeta, isClockRejection } from '../../../gateways/index.ts'
import {
  AppCoreError,
  b64ToHex,
  type ErrorCode,
  hexToB64,
  messageOf,
  type SerialQueue,
} from '../../../lib/index.ts'
import type { DeviceBundle } from './device-bundle.ts'
import type { DeviceSession } from './device-session.ts'
import type { DeviceRegistrationState, DeviceSessionManager } from './manager.ts'
import type { DeviceSessionPorts } from './ports.ts'
import { loginRequest, publishRequest } from './requests.ts'
import { isSuspended, type Slots, upkeepKeys } from './slots.ts'

const entryOf = (devices: readonly DeviceMeta[], { deviceId }: DeviceSession) =>
  devices.find((device) => b64ToHex(device.deviceId) === deviceId.toLowerCase())

const fail = (code: ErrorCode, detail: string): never => {
  throw new AppCoreError(code, detail)
}

type Registration = Pick<
  DeviceSessionManager,
  | 'publishDevice'
  | 'retryPendingPublish'
  | 'selfDeviceState'
  | 'recoverSuspendedDevice'
  | 'isRecoveredSession'
> & { login(session: DeviceSession): Promise<void> }

/** The device as the account's store knows it. */
export function createRegistration(
  ports: DeviceSessionPorts,
  slots: Slots,
  inPrekeyTurn: SerialQueue,
): Registration {
  const { serverTimeNow, storeListDevices, storePublishDevice } = ports
  const recovered = new WeakSet<DeviceSession>()

  // A list of devices that was read while a publish was on its way proves nothing about the device.
  const publishing = new Set<{ deviceId: string }>()
  let publishEpoch = 0
  let clockRejected = false

  const isPublishing = ({ deviceId }: DeviceSession) =>
    [...publishing].some((flight) => flight.deviceId === deviceId)

  /**
   * The store must not list a device whose keys nobody holds: until the caller saves the new device,
   * it waits like a signed-out one, and the next sign-in finds it.
   */
  const keepKeys = (session: DeviceSession) =>
    slots.inTurn(async () => {
      const slot = await slots.read(session.did)
      if (slot && (!isSuspended(slot) || slot.suspended.deviceId === session.deviceId)) return
      const installTag = await ports.installTagB64(session.did)
      await slots.replace(session.did, { suspended: session, installTag })
    })

  async function sendPublish(session: DeviceSession, bundle: DeviceBundle): Promise<void> {
    const send = () =>
      storePublishDevice(session.did, publishRequest(session, serverTimeNow(), bundle))
    try {
      await send()
    } catch (error) {
      if (!isClockRejection(error)) throw error
      await send() // the refusal brought the store's time along
    }
  }

  async function publishDevice(session: DeviceSession, bundle: DeviceBundle): Promise<boolean> {
    const { pendingPublish } = upkeepKeys(session.deviceId)
    const device = bundle.deviceId
    if (ports.development() && hexToB64(session.deviceId) !== device) {
      console.warn(
        '[device] publishDevice: device.deviceId 与会话设备不一致,sig_signer 将验签失败',
        { session: session.deviceId, device },
      )
    }
    const flight = { deviceId: session.deviceId }
    publishing.add(flight)
    publishEpoch++
    try {
      await keepKeys(session)
      await sendPublish(session, bundle)
      clockRejected = false
      await ports.kvSet(pendingPublish, null).catch(() => {})
      return true
    } catch (error) {
      console.warn('[device] publish 失败(已存待发布,稍后重试):', messageOf(error))
      clockRejected = isClockRejection(error)
      if (clockRejected) ports.noteClockRejection()
      await ports.kvSet(pendingPublish, bundle).catch(() => {})
      return false
    } finally {
      publishing.delete(flight)
      publishEpoch++
    }
  }

  async function selfDeviceState(session: DeviceSession): Promise<DeviceRegistrationState> {
    const epoch = publishEpoch
    const isBusy = () => clockRejected || isPublishing(session)
    const wasBusy = isBusy()
    try {
      const device = entryOf(await storeListDevices(session.did), session)
      if (device) return device.revoked ? 'revoked' : 'registered'
      const overlapped = () => wasBusy || epoch !== publishEpoch || isBusy()
      if (overlapped()) return 'pending'
      const bundle = await ports.kvGet(upkeepKeys(session.deviceId).pendingPublish)
      return bundle || overlapped() ? 'pending' : 'evicted'
    } catch {
      return 'unknown'
    }
  }

  async function recoverSuspendedDevice(did: string): Promise<DeviceSession | null> {
    const slot = await slots.readMigrated(did)
    if (!isSuspended(slot)) return null
    const { suspended, installTag } = slot
    if (suspended.did !== did) {
      fail('ERR_DEVICE_SESSION_IDENTITY', 'the suspended device is that of another account')
    }
    if (installTag !== (await ports.installTagB64(did))) return null

    const epoch = publishEpoch
    const device = entryOf(await storeListDevices(did), suspended)
    if (isPublishing(suspended) || epoch !== publishEpoch) {
      fail('ERR_DEVICE_REGISTRATION_UNCONFIRMED', 'the device was being published meanwhile')
    }
    if (!device || device.revoked) return null
    if (b64ToHex(device.signerPub) !== suspended.signerPub) {
      fail('ERR_DEVICE_REGISTRATION_UNCONFIRMED', 'the store lists the device with another signer')
    }

    const now = await slots.read(did)
    if (!isSuspended(now) || !isSameDevice(now.suspended, suspended)) {
      return fail('ERR_DEVICE_SESSION_CHANGED', 'the slot was written meanwhile')
    }
    recovered.add(now.suspended)
    return now.suspended
  }

  return {
    publishDevice,

    /** In one queue with the prekeys, because it takes them back to those of the first day. */
    retryPendingPublish: (session) =>
      inPrekeyTurn(async () => {
        const { pendingPublish, opksReplaced } = upkeepKeys(session.deviceId)
        const bundle = await ports.kvGet(pendingPublish).catch(() => null)
        if (!bundle) return
        console.log('[device] 重试设备发布…')
        const isPublished = await publishDevice(session, bundle as DeviceBundle)
        if (isPublished) await ports.kvRemove(opksReplaced).catch(() => {}) // due once more
      }),

    selfDeviceState,
    recoverSuspendedDevice,
    isRecoveredSession: (session) => recovered.has(session),

    async login(session) {
      await ports.storeLogin(session.did, loginRequest(session, serverTimeNow()))
    },
  }
}

export const isSameDevice = (a: DeviceSession, b: DeviceSession): boolean =>
  a.deviceId === b.deviceId && a.signerPub === b.signerPub
