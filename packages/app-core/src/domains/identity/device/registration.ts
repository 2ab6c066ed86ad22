import { type DeviceMeta, isClockRejection } from '../../../gateways/index.ts'
import {
  AppCoreError,
  b64ToHex,
  hexToB64,
  messageOf,
  type SerialQueue,
} from '../../../lib/index.ts'
import type { DeviceBundle } from './device-bundle.ts'
import { type DeviceSession, isSameDevice } from './device-session.ts'
import type { DeviceRegistrationState, DeviceSessionManager } from './manager.ts'
import type { DeviceSessionPorts } from './ports.ts'
import { loginRequest, publishRequest } from './requests.ts'
import { isSuspended, type Slot, type Slots, sessionIn, upkeepKeys } from './slots.ts'

const entryOf = (devices: readonly DeviceMeta[], { deviceId }: DeviceSession) =>
  devices.find((device) => b64ToHex(device.deviceId) === deviceId.toLowerCase())

const successorIn = (slot: Slot | null) => (slot ? sessionIn(slot)?.successor : undefined)

const unconfirmed = (why: string) => new AppCoreError('ERR_DEVICE_REGISTRATION_UNCONFIRMED', why)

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

  const suspend = async (session: DeviceSession) =>
    slots.replace(session.did, {
      suspended: session,
      installTag: await ports.installTagB64(session.did),
    })

  /**
   * The store must never list a device whose keys nobody holds, so they are stored before it hears of
   * them. Until the caller saves the new device it waits like a signed-out one, or, where the account
   * has an active device here, as the successor of that. The next sign-in finds it in either place.
   */
  const keepKeys = (session: DeviceSession) =>
    slots.inTurn(async () => {
      const slot = await slots.read(session.did)
      if (slot && sessionIn(slot)?.deviceId === session.deviceId) return
      if (slot === null || isSuspended(slot)) await suspend(session)
      else await slots.replace(session.did, { ...slot, successor: session })
    })

  /** Null says that nothing is pending. A note that cannot be written costs only the retry. */
  const notePending = ({ deviceId }: DeviceSession, bundle: DeviceBundle | null) =>
    ports.kvSet(upkeepKeys(deviceId).pendingPublish, bundle).catch(() => {})

  async function sendPublish(session: DeviceSession, bundle: DeviceBundle): Promise<void> {
    const send = () =>
      storePublishDevice(session.did, publishRequest(session, serverTimeNow(), bundle))
    try {
      await send()
    } catch (error) {
      if (!isClockRejection(error)) throw error
      await send() // the refusal has corrected our clock
    }
  }

  async function publish(
    session: DeviceSession,
    bundle: DeviceBundle,
    beforeSending?: () => Promise<void>,
  ): Promise<boolean> {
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
      await beforeSending?.()
      await sendPublish(session, bundle)
      clockRejected = false
      await notePending(session, null)
      return true
    } catch (error) {
      console.warn('[device] publish 失败(已存待发布,稍后重试):', messageOf(error))
      clockRejected = isClockRejection(error)
      if (clockRejected) ports.noteClockRejection()
      await notePending(session, bundle)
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

  /** Fails where the store's list cannot settle whether the account has this device. */
  async function isListed(session: DeviceSession): Promise<boolean> {
    const epoch = publishEpoch
    const device = entryOf(await storeListDevices(session.did), session)
    if (isPublishing(session) || epoch !== publishEpoch) {
      throw unconfirmed('the device was being published meanwhile')
    }
    if (!device || device.revoked) return false
    if (b64ToHex(device.signerPub) === session.signerPub) return true
    throw unconfirmed('the store lists the device with another signer')
  }

  /** A store that has taken the successor has dropped the device before it, and so does the slot. */
  async function promoteSuccessor(did: string): Promise<void> {
    const successor = successorIn(await slots.readMigrated(did))
    if (!successor || !(await isListed(successor))) return
    await slots.inTurn(async () => {
      const isWaiting = successorIn(await slots.read(did))?.deviceId === successor.deviceId
      if (isWaiting) await suspend(successor)
    })
  }

  async function recoverSuspendedDevice(did: string): Promise<DeviceSession | null> {
    await promoteSuccessor(did)
    const slot = await slots.read(did)
    if (!isSuspended(slot)) return null
    const { suspended, installTag } = slot
    if (suspended?.did !== did) {
      throw new AppCoreError('ERR_DEVICE_SESSION_IDENTITY', 'the slot holds another account')
    }
    if (installTag !== (await ports.installTagB64(did)) || !(await isListed(suspended))) return null

    const now = await slots.read(did)
    if (!isSuspended(now) || !isSameDevice(now.suspended, suspended)) {
      throw new AppCoreError('ERR_DEVICE_SESSION_CHANGED', 'the slot was written meanwhile')
    }
    recovered.add(now.suspended)
    return now.suspended
  }

  return {
    publishDevice: (session, bundle) => publish(session, bundle, () => keepKeys(session)),

    /**
     * The bundle holds the prekeys that the device began with, and they replace what the store has.
     * So this takes turns with the upkeep of prekeys, and makes their exchange due again.
     */
    retryPendingPublish: (session) =>
      inPrekeyTurn(async () => {
        const { pendingPublish, opksReplaced } = upkeepKeys(session.deviceId)
        const bundle = await ports.kvGet(pendingPublish).catch(() => null)
        if (!bundle) return
        console.log('[device] 重试设备发布…')
        const isPublished = await publish(session, bundle as DeviceBundle)
        if (isPublished) await ports.kvRemove(opksReplaced).catch(() => {})
      }),

    selfDeviceState,
    recoverSuspendedDevice,
    isRecoveredSession: (session) => recovered.has(session),

    async login(session) {
      await ports.storeLogin(session.did, loginRequest(session, serverTimeNow()))
    },
  }
}
