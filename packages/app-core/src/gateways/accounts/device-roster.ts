import { asList, asRecord, asText, didKey, type JsonRecord, messageOf } from '../../lib/index.ts'
import { didToB64, type StorePorts } from '../store/index.ts'

/** One device of an account, in the store's words; other members are kept unread. */
export interface DeviceMeta extends JsonRecord {
  readonly deviceId: string
  readonly signerPub: string
  readonly revoked: boolean
}

type Roster = readonly DeviceMeta[]

function parseDevice(value: unknown): DeviceMeta {
  const device = asRecord(value)
  return {
    ...device,
    deviceId: asText(device.deviceId),
    signerPub: asText(device.signerPub),
    revoked: device.revoked === true,
  }
}

/** The devices of accounts. Reads that overlap are shared, but none that a change has overtaken. */
export function createDeviceRoster(
  store: Pick<StorePorts, 'postProto' | 'resolveStoreForDid' | 'serverTimeNow'>,
) {
  const { postProto, resolveStoreForDid, serverTimeNow } = store
  const deviceReads = new Map<string, Promise<Roster>>()
  const warmedDevices = new Map<string, { at: number; run: Promise<Roster> }>()

  async function readDevices(did: string): Promise<Roster> {
    const base = await resolveStoreForDid(did)
    const { devices } = await postProto(base, '/v1/devices', { did: didToB64(did) })
    return asList(devices).map(parseDevice)
  }

  async function readShared(did: string): Promise<Roster> {
    const key = didKey(did)
    const read = deviceReads.get(key) ?? readDevices(did)
    deviceReads.set(key, read)
    try {
      return await read
    } finally {
      if (deviceReads.get(key) === read) deviceReads.delete(key)
    }
  }

  async function readWarmed(did: string, maxStaleMs: number): Promise<Roster | undefined> {
    const warm = warmedDevices.get(didKey(did))
    if (!warm) return
    const age = serverTimeNow() - warm.at
    if (age < 0 || age > maxStaleMs) return
    try {
      const devices = await warm.run
      console.log(
        `[store] device roster reused from dial-time warm-up, age ${age} ms, devices ${devices.length}`,
      )
      return devices
    } catch (error) {
      console.warn('[store] warmed device roster unusable, reading fresh:', messageOf(error))
    }
  }

  function forget(did: string): void {
    deviceReads.delete(didKey(did))
    warmedDevices.delete(didKey(did))
  }

  return {
    /** With `maxStaleMs`, a read that was started ahead of time may stand in if it is no older. */
    async storeListDevices(did: string, { maxStaleMs }: { maxStaleMs?: number } = {}) {
      const early = maxStaleMs === undefined ? undefined : await readWarmed(did, maxStaleMs)
      const devices = early ?? (await readShared(did))
      return devices.map((device) => ({ ...device }))
    },

    /** Starts the read that a call's invitation will need a moment later. */
    warmStoreDevices(did: string): void {
      const key = didKey(did)
      const warm = { at: serverTimeNow(), run: readShared(did) }
      warmedDevices.set(key, warm)
      warm.run.catch((error) => {
        if (warmedDevices.get(key) === warm) warmedDevices.delete(key)
        console.warn('[store] device roster warm-up failed:', messageOf(error))
      })
    },

    /** Nobody who comes during or after the change is given what was read before it. */
    async changingDevices<T>(did: string, send: (base: string) => Promise<T>): Promise<T> {
      const base = await resolveStoreForDid(did)
      forget(did)
      try {
        return await send(base)
      } finally {
        forget(did)
      }
    },
  }
}
