/*
 * Sets up a device installation for tests: storage on a simulated disk, a service client for the
 * given network, and the session manager and enrollment that use both. The network must exist
 * beforehand, as its services and relay addresses are read here. A caller may hand in the disk of
 * an earlier installation to go on with the same install id.
 */
import { randomBytes } from 'node:crypto'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { createAccountGateway, createServiceClient } from '../../../../gateways/index.ts'
import { activateCore } from '../../../../gateways/testing/core.ts'
import { createKv } from '../../../../storage/index.ts'
import { createDisk, preferencesOn, secretsOn } from '../../../../storage/testing/disk.ts'
import { immortal } from '../../../../storage/testing/life.ts'
import {
  createDeviceEnrollment,
  createDeviceSession,
  createInstallTag,
  createRemarkKey,
  type DeviceSessionManager,
} from '../index.ts'

/**
 * The id sits on the disk object, so it stays with the stored data, and two fresh installations
 * get different ones.
 */
const newInstallation = () => ({
  ...createDisk(),
  installId: randomBytes(16).toString('hex'),
})

/** The devices that an installation is, without the program around them. */
export function install(net: ServiceNetwork, disk = newInstallation(), life = immortal) {
  activateCore(net.services)
  const kv = createKv(preferencesOn(disk, life))
  const secure = secretsOn(disk, life)
  const { clock, store, setServiceErrorObserver } = createServiceClient({
    kv,
    restUrls: async () => [...net.services.relayRestUrls],
    bumpSync() {},
    // The client and the session manager need each other. The arrow puts off reading device until
    // a session is asked for; reading it at this point would throw, as the constant is initialised
    // further down.
    loadDeviceSession: () => device.loadDeviceSession(),
  })
  const here = {
    ...clock,
    ...createAccountGateway(store),
    ...createInstallTag({ getInstallDeviceId: async () => disk.installId }),
    deviceLabel: () => 'desk',
    deviceFormFactor: () => 'DEVICE_FORM_FACTOR_DESKTOP',
    setServiceErrorObserver,
  }
  const device: DeviceSessionManager = createDeviceSession({
    ...here,
    kvGet: kv.get,
    kvSet: kv.set,
    kvRemove: kv.remove,
    secureGet: secure.get,
    secureSet: secure.set,
    secureRemove: secure.remove,
    development: () => false,
    setLocalSessionTag() {},
    setPresenceViewer() {},
    keyDiagnostic() {},
  })
  const enrollment = createDeviceEnrollment(here)

  return {
    disk,
    kv,
    device,
    enrollment,
    services: here,
    remarkKey: createRemarkKey(secure),

    /** Makes it a device of the account, by the account's own key, and takes that into use. */
    async enroll({ did, ik }: PhoneAccount) {
      const { firstDevice, session } = await enrollment.buildFirstDevice(ik, did)
      const isPublished = await device.publishDevice(session, firstDevice)
      // The session is saved even when publishing answered false, and the caller learns of that
      // from isPublished. If publishing throws, nothing is saved.
      await device.saveDeviceSession(session, { strict: true })
      return { session, isPublished }
    },
  }
}
