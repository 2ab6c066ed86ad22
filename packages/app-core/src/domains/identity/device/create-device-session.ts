/*
 * Keeps one device record per account in slots, with a pointer to the account in use, and joins
 * registration, prekey upkeep and the slot operations into one manager. Saving, suspending,
 * deleting and key changes go through `slots.inTurn`, so that a read and the write that depends on
 * it stay together. A new device is written to its slot, then pointed to, then announced to the
 * listeners. A recovered device takes the way through `resume`, which takes its steps back when
 * the caller gives up.
 */
import {
  AppCoreError,
  createListeners,
  createSerialQueue,
  didHex,
  messageOf,
} from '../../../lib/index.ts'
import { type DeviceSession, isSameDevice } from './device-session.ts'
import type { ClearOptions, DeviceSessionManager, SaveOptions } from './manager.ts'
import type { DeviceSessionPorts } from './ports.ts'
import { createPrekeyUpkeep, type PrekeyStorage } from './prekeys.ts'
import { createRegistration } from './registration.ts'
import { createSlots, isSuspended, type Slot, sessionIn } from './slots.ts'

const orNull = <T>(read: Promise<T>): Promise<T | null> => read.catch(() => null)

const changed = () =>
  new AppCoreError('ERR_DEVICE_SESSION_CHANGED', 'the suspended device is not wanted or not there')

const inactive = () =>
  new AppCoreError('ERR_INACTIVE_DEVICE_SESSION', 'the device is not the one that is stored')

export function createDeviceSession(ports: DeviceSessionPorts): DeviceSessionManager {
  const slots = createSlots(ports)
  const inPrekeyTurn = createSerialQueue()
  const warn = (error: unknown) => console.warn('[device] 设备会话变更通知失败:', messageOf(error))
  const epochListeners = createListeners<[]>(warn)
  const savedListeners = createListeners<[DeviceSession]>(warn)
  let epoch = 0

  function notifySaved(session: DeviceSession): void {
    // The number rises before the listeners run, so one that asks for the epoch already gets the
    // new value.
    epoch++
    epochListeners.emit()
    savedListeners.emit(session)
  }

  function use({ did, ikPub }: DeviceSession): void {
    ports.setLocalSessionTag(ikPub)
    ports.setPresenceViewer(didHex(did))
  }

  const diagnose = (event: string, { deviceId, spkPub, opks }: DeviceSession) =>
    ports.keyDiagnostic(event, { deviceId, spkPub, opks: opks.map(({ pub }) => pub) })

  // The session is in use before it is stored, and listeners hear of it even when the write fails.
  // Without `strict` such a failure reaches only the diagnostics and the call resolves.
  async function saveNew(session: DeviceSession, strict: boolean): Promise<void> {
    use(session)
    try {
      await slots.replace(session.did, session)
      diagnose('save-secure-success', session)
      await slots.point(session.did)
    } catch (error) {
      diagnose('save-failed', session)
      if (strict) throw error
    } finally {
      notifySaved(session)
    }
  }

  // The session passed in only identifies the device; what comes back into use is the suspended
  // record from the slot. `isWanted` is asked again after each storage step, because the caller
  // may give up during the wait.
  async function resume(session: DeviceSession, isWanted: () => boolean): Promise<void> {
    const { did } = session
    const slot = await slots.read(did)
    if (!isSuspended(slot) || !isSameDevice(slot.suspended, session)) throw changed()
    const before = await slots.current()
    if (!isWanted()) throw changed()
    try {
      // The slot still holds a suspended record at this point, so `activeSlot` answers null until
      // the write below.
      await slots.point(did)
      if (!isWanted()) throw changed()
      await slots.write(did, slot.suspended)
      if (!isWanted()) {
        // Writes back the slot exactly as it was read, with its install tag, so the device is
        // suspended as before.
        await slots.write(did, slot)
        throw changed()
      }
    } catch (error) {
      // Activation and deactivation do not enter the turn and may have moved the pointer
      // meanwhile. It goes back only if it still names this account.
      if (await slots.isCurrent(did)) await slots.pointBack(before)
      throw error
    }
    use(slot.suspended)
    notifySaved(slot.suspended)
  }

  // An empty slot and a suspended device both give null. Storage failures pass through, and the
  // callers that promise never to fail wrap this in `orNull`.
  async function activeSlot(did: string): Promise<DeviceSession | null> {
    const slot = await slots.readMigrated(did)
    return slot === null || isSuspended(slot) ? null : slot
  }

  const loadDeviceSession = () =>
    orNull(
      slots.readCurrent().then((session) => {
        if (!session) return null
        diagnose('loaded-from-secure', session)
        use(session)
        return session
      }),
    )

  /** The slot is read and written in one turn: a device that was deleted meanwhile stays deleted. */
  const changeKeys: PrekeyStorage['changeKeys'] = (session, change) =>
    slots.inTurn(async () => {
      const { did, deviceId } = session
      const slot = await slots.read(did)
      const stored = slot && sessionIn(slot)
      // An empty slot leaves `stored` without an id and fails here too, so a late key change
      // cannot bring back a deleted device.
      if (stored?.deviceId !== deviceId) throw inactive()
      const next = change(stored)
      // A suspended device keeps its wrapper, so new keys do not reactivate it.
      await slots.write(did, isSuspended(slot) ? { ...slot, suspended: next } : next)
      if (!isSuspended(slot) && (await slots.isCurrent(did))) notifySaved(next)
    })

  // Callers may hold a session from before a rotation; the id leads from it to the record with the
  // present prekeys.
  async function storedVersionOf({ did, deviceId }: DeviceSession): Promise<DeviceSession> {
    const stored = await activeSlot(did)
    if (stored?.deviceId !== deviceId) throw inactive()
    return stored
  }

  async function removeSlot(did: string, beforeRemove?: ClearOptions['beforeRemove']) {
    if (beforeRemove) {
      await slots.migrate()
      // A rejection here ends the removal before any key is gone. The hook also runs for an empty
      // slot, with null.
      await beforeRemove(identityKeyIn(await slots.read(did), did))
    }
    await slots.remove(did)
  }

  // `login` is held back from the returned manager and serves `refreshDeviceActive` only.
  // Registration and upkeep share one queue for prekey work.
  const { login, ...registration } = createRegistration(ports, slots, inPrekeyTurn)
  const prekeys = createPrekeyUpkeep(
    ports,
    { storedVersionOf, changeKeys, loadDeviceSession },
    inPrekeyTurn,
  )

  return {
    ...registration,
    ...prekeys,

    deviceSessionEpoch: () => epoch,
    subscribeDeviceSessionEpoch: epochListeners.add,
    subscribeDeviceSessionSaved: savedListeners.add,

    loadDeviceSession,
    deviceSessionForDid: (did) => orNull(activeSlot(did)),
    hasDeviceSession: async (did) => (await orNull(activeSlot(did))) !== null,

    // `strict` matters only for a new device and `canReactivate` only for a recovered one, whose
    // failures always reach the caller.
    saveDeviceSession: (
      session,
      { strict = false, canReactivate = () => true }: SaveOptions = {},
    ) =>
      slots.inTurn(() =>
        registration.isRecoveredSession(session)
          ? resume(session, canReactivate)
          : saveNew(session, strict),
      ),

    // Moves the pointer without a save, so the epoch stays and no listener is called.
    async activateDeviceSession(did) {
      const session = await orNull(activeSlot(did))
      if (!session) return false
      const pointed = await orNull(slots.point(did).then(() => true))
      if (pointed) use(session)
      return pointed ?? false
    },

    deactivateDeviceSession: () => slots.unpoint().catch(() => {}),

    suspendDeviceSessionForDid: (did) =>
      slots.inTurn(async () => {
        await slots.migrate()
        const slot = await slots.read(did)
        // A second suspension changes nothing, so the install tag of the first one stays.
        if (slot === null || isSuspended(slot)) return
        await slots.write(did, { suspended: slot, installTag: await ports.installTagB64(did) })
      }),

    clearDeviceSession: () =>
      slots
        .inTurn(async () => {
          const hex = await slots.current()
          if (hex !== null) await slots.remove(hex)
        })
        .catch(() => {}),

    clearDeviceSessionForDid: (did, { strict = false, beforeRemove }: ClearOptions = {}) =>
      slots
        .inTurn(() => removeSlot(did, beforeRemove))
        .catch((error) => {
          console.warn('[device] clear session failed', { did, message: messageOf(error) })
          if (strict) throw error
        }),

    async refreshDeviceActive() {
      const session = await loadDeviceSession()
      if (!session) return false
      try {
        await login(session)
      } catch {
        return false
      }
      // Neither call is awaited: true means that the login succeeded, not that a publish or a
      // rotation is finished.
      void registration.retryPendingPublish(session)
      void prekeys.maybeRotateSpk(session)
      return true
    },
  }
}

function identityKeyIn(slot: Slot | null, did: string): string | null {
  if (slot === null) return null
  const session: Partial<DeviceSession> | null = sessionIn(slot)
  // Both sides go through `didHex`, so two spellings of one account are no mismatch.
  if (didHex(session?.did ?? '') !== didHex(did) || typeof session?.ikPub !== 'string') {
    throw new AppCoreError('ERR_DEVICE_SESSION_IDENTITY', 'the slot holds another device')
  }
  return session.ikPub
}
