import { asRecord, createSerialQueue, didHex, parseJson } from '../../../lib/index.ts'
import type { DeviceSession } from './device-session.ts'
import type { DeviceStorage } from './ports.ts'

/** A signed-out device. It may come back as long as the installation is still the same one. */
export interface SuspendedSlot {
  readonly suspended: DeviceSession
  readonly installTag: string
}

export type Slot = DeviceSession | SuspendedSlot

export const isSuspended = (slot: Slot | null): slot is SuspendedSlot =>
  slot !== null && 'suspended' in slot

export const sessionIn = (slot: Slot): DeviceSession => (isSuspended(slot) ? slot.suspended : slot)

function devicesIn(slot: Slot | null): DeviceSession[] {
  const session = slot && sessionIn(slot)
  return [session, session?.successor].filter((device) => !!device?.deviceId) as DeviceSession[]
}

/** From the time before an installation could hold several accounts. */
const LEGACY_KEY = 'device.session.v1'
const CURRENT_KEY = 'device.session.current'

const slotKey = (did: string) => `${LEGACY_KEY}.${didHex(did)}`

/** What the preferences say of a device, by its id. */
export const upkeepKeys = (deviceId: string) => ({
  pendingPublish: `device.pending_publish.v1.${deviceId}`,
  nextOpkId: `opk.nextid.v1.${deviceId}`,
  lastTopUp: `opk.lasttopup.v1.${deviceId}`,
  opksReplaced: `opk.replaced.v1.${deviceId}`,
  opkBatch: `opk.replace.pending.v1.${deviceId}`,
  nextSpkId: `spk.nextid.v1.${deviceId}`,
  lastRotation: `spk.lastrotate.v1.${deviceId}`,
})

/** The number of its last message. Only a device that never comes back may forget it. */
const lastSeqKey = (deviceId: string) => `chat.seq.v1.${deviceId}`

export type Slots = ReturnType<typeof createSlots>

/** One slot for each account's device, and a pointer to the one in use. */
export function createSlots(storage: DeviceStorage) {
  const { kvGet, kvSet, kvRemove, secureGet, secureSet, secureRemove } = storage
  const queue = createSerialQueue()
  let migration: Promise<void> | undefined

  /**
   * A damaged slot counts as none. An error instead would lock its account out for good, and the
   * parser's message would quote the keys.
   */
  async function read(did: string): Promise<Slot | null> {
    const slot = parseJson((await secureGet(slotKey(did))) ?? '')
    return typeof slot === 'object' ? (slot as Slot | null) : null
  }

  const write = (did: string, slot: Slot) => secureSet(slotKey(did), JSON.stringify(slot))

  async function current(): Promise<string | null> {
    const hex = await kvGet(CURRENT_KEY)
    return typeof hex === 'string' && hex ? hex : null
  }
  const isCurrent = async (did: string) => (await current()) === didHex(did)
  const point = (did: string) => kvSet(CURRENT_KEY, didHex(did))

  async function moveLegacy(): Promise<void> {
    const text = await secureGet(LEGACY_KEY)
    if (text === null) return
    const { did, ikPub } = asRecord(parseJson(text))
    if (typeof did !== 'string' || !did || !ikPub) return
    const present = await secureGet(slotKey(did))
    if (present === null) await secureSet(slotKey(did), text)
    if ((present ?? text) === text && (await current()) === null) await point(did)
    await secureRemove(LEGACY_KEY)
  }

  /** Succeeds once; after a failure the next caller tries again. */
  function migrate(): Promise<void> {
    migration ??= moveLegacy().catch((error) => {
      migration = undefined
      throw error
    })
    return migration
  }

  const tryToMigrate = () => migrate().catch(() => {})

  /** What cannot be read can still be replaced. */
  const storedDevices = async (did: string) => devicesIn(await read(did).catch(() => null))

  async function forgetUpkeep(devices: readonly DeviceSession[]): Promise<void> {
    const keys = devices.flatMap(({ deviceId }) => Object.values(upkeepKeys(deviceId)))
    await Promise.all(keys.map((key) => kvRemove(key)))
  }

  return {
    read,
    write,
    migrate,
    current,
    isCurrent,
    point,
    unpoint: () => kvRemove(CURRENT_KEY),

    /** Puts back what `current` answered before. */
    pointBack: (before: string | null) =>
      before === null ? kvRemove(CURRENT_KEY) : kvSet(CURRENT_KEY, before),

    /** For readers, who take no turn and so have to see to the migration themselves. */
    async readMigrated(did: string): Promise<Slot | null> {
      await tryToMigrate()
      return read(did)
    },

    /** The device in use, unless it is suspended. */
    async readCurrent(): Promise<DeviceSession | null> {
      await tryToMigrate()
      const hex = await current()
      const slot = hex === null ? null : await read(hex)
      return slot === null || isSuspended(slot) ? null : slot
    },

    /** Whoever changes a slot reads and writes it in one turn. */
    inTurn: <T>(task: () => Promise<T>): Promise<T> =>
      queue(async () => {
        await tryToMigrate()
        return task()
      }),

    /** Writes the slot and forgets the devices that it no longer holds. Only within `inTurn`. */
    async replace(did: string, slot: Slot): Promise<void> {
      const kept = new Set(devicesIn(slot).map(({ deviceId }) => deviceId))
      const left = (await storedDevices(did)).filter(({ deviceId }) => !kept.has(deviceId))
      for (const { ikPub } of left) if (ikPub) await storage.noteReplacedDevice?.(did, ikPub)
      await write(did, slot)
      await forgetUpkeep(left)
    },

    /** Leaves nothing of the device behind. Only within `inTurn`. */
    async remove(did: string): Promise<void> {
      const before = await storedDevices(did)
      await secureRemove(slotKey(did))
      if (await isCurrent(did)) await kvRemove(CURRENT_KEY)
      await forgetUpkeep(before)
      await Promise.all(before.map(({ deviceId }) => kvRemove(lastSeqKey(deviceId))))
    },
  }
}
