import { randomBytes } from 'node:crypto'
import { hostname } from 'node:os'
import {
  createDeviceSession,
  createInstallTag,
  type DeviceSessionManager,
  type InstallationPorts,
} from '@quorl/app-core/domains/identity/device'
import type { AccountGateway, ServerClock } from '@quorl/app-core/gateways'
import { type LogPort, singleFlight } from '@quorl/app-core/lib'
import type { Kv } from '@quorl/app-core/storage'
import type { DeviceStorage } from './device-storage.ts'
import { savedAccountState } from './saved-devices.ts'

const INSTALL_ID_KEY = 'install.device_id.v1'

/** How this installation presents itself to its accounts. */
export function createInstallation(kv: Kv): InstallationPorts {
  /** Made once: with another one, the devices of this installation would no longer be its own. */
  const installId = singleFlight<void, string>(async () => {
    const stored = await kv.get(INSTALL_ID_KEY)
    if (typeof stored === 'string') return stored
    const id = randomBytes(16).toString('hex')
    await kv.set(INSTALL_ID_KEY, id)
    return id
  })
  return {
    deviceLabel: hostname,
    deviceFormFactor: () => 'DEVICE_FORM_FACTOR_DESKTOP',
    installTagB64: createInstallTag({ getInstallDeviceId: installId }).installTagB64,
  }
}

interface InstalledDevicePorts
  extends Pick<InstallationPorts, 'installTagB64'>,
    ServerClock,
    AccountGateway {
  readonly storage: DeviceStorage
  readonly log: LogPort
}

/** The devices that this installation is. A store that can't be read does not pass for a missing one. */
export function createInstalledDevice(ports: InstalledDevicePorts): DeviceSessionManager {
  const { storage, log } = ports
  const device = createDeviceSession({
    ...ports,
    ...storage.ports,
    development: () => false,
    setLocalSessionTag() {}, // the engine takes it from the device in use
    setPresenceViewer() {},
    keyDiagnostic(event) {
      if (event !== 'loaded-from-secure') log.trace(event) // that one comes with every request
    },
  })
  return {
    ...device,
    deviceSessionForDid: (did) => storage.strictly(() => device.deviceSessionForDid(did)),
    activateDeviceSession: (did) => storage.strictly(() => device.activateDeviceSession(did)),

    /** Where the store does not know the account either, the device is not gone for that. */
    async selfDeviceState(session) {
      const state = await device.selfDeviceState(session)
      const isUnsure =
        state === 'evicted' && (await savedAccountState(session, ports)) === 'unknown'
      return isUnsure ? 'unknown' : state
    },
  }
}
