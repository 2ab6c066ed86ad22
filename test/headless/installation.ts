/*
 * Puts together the account side of a program for tests, on a given disk and a local service
 * network, and hands out its parts to be driven one by one. Storage and the account gateway run
 * through one `Life`, which can thereby end the process at a chosen write. Most parts are built on
 * the shared record `here`, which joins that gateway with the clock, the install tag and the
 * remark key. Signing in pairs with a phone, saves the device session and then logs the account
 * in. Network connections are closed when the test finishes.
 */
import type { SavedIdentity } from '@quorl/app-core/domains/identity/accounts'
import {
  createDeviceEnrollment,
  createInstallTag,
  createRemarkKey,
  type DeviceSession,
} from '@quorl/app-core/domains/identity/device'
import { createRecovery, createWalletIdentity } from '@quorl/app-core/domains/identity/recovery'
import { createAccountSettings } from '@quorl/app-core/domains/identity/settings'
import {
  type AccountGateway,
  createAccountGateway,
  createServiceClient,
  createSettingsGateway,
  createThresholdClient,
} from '@quorl/app-core/gateways'
import { activate, deactivate } from '@quorl/app-core/lib'
import { createKv } from '@quorl/app-core/storage'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { createDesktopWaku, type WakuTransport } from '@quorl/platform-desktop/waku'
import { onTestFinished } from 'vitest'
import { createDeviceStorage } from '../../src/main/account/devices/device-storage.ts'
import { createInstalledDevice } from '../../src/main/account/devices/installation.ts'
import { immortal, type Life } from './life.ts'
import { pair } from './pairing.ts'
import { createSignIns } from './sign-in.ts'
import { createDisk, type Disk, preferencesOn, secretsOn } from './storage.ts'

/** Requests that change something count as writes of the process. */
function living(gateway: AccountGateway, { read, write }: Life): AccountGateway {
  // Gives a gateway call the name under which `write` sees it: `storePublishDevice(x)` becomes
  // `write('publish', () => storePublishDevice(x))`. The request starts when the life runs the
  // function, so a life that has ended can hold it back.
  const changing =
    <A extends unknown[], R>(what: string, call: (...args: A) => Promise<R>) =>
    (...args: A) =>
      write(what, () => call(...args))
  // The spread comes first so that the entries below replace its methods. Those not named here go
  // out without asking the life.
  return {
    ...gateway,
    storeListDevices: (...args) => read(() => gateway.storeListDevices(...args)),
    storeGetAccountIK: (...args) => read(() => gateway.storeGetAccountIK(...args)),
    storeLogin: changing('login', gateway.storeLogin),
    storePublishDevice: changing('publish', gateway.storePublishDevice),
    storeRevokeDevice: changing('revoke', gateway.storeRevokeDevice),
    storeRotateSPK: changing('rotate', gateway.storeRotateSPK),
    storeReplenishOPK: changing('replenish', gateway.storeReplenishOPK),
    storeReplaceOPK: changing('replace', gateway.storeReplaceOPK),
  }
}

const log = { trace() {} }

export type Installation = ReturnType<typeof install>

interface InstallOptions {
  /**
   * Handing over the disk of an earlier installation is what makes this one a restart of it;
   * without one it starts on a new disk.
   */
  readonly disk?: Disk
  readonly life?: Life
  /** Spares a restart the time to connect. */
  readonly waku?: WakuTransport
  /** How long it waits for a relay. */
  readonly timeoutMs?: number
}

/**
 * An installation whose accounts the core's own lifecycle leads, with its own storage and the real way
 * to the network. The desktop's rules on top of that are run by `src/main/login/testing`.
 */
export function install(net: ServiceNetwork, options: InstallOptions = {}) {
  const { disk = createDisk(), life = immortal } = options
  activate(net, { config: { proverBaseUrl: '', ...net.services }, log })
  onTestFinished(() => void deactivate(net))

  const kv = createKv(preferencesOn(disk, life))
  const secure = secretsOn(disk, life)
  const services = createServiceClient({
    kv,
    restUrls: async () => net.services.relayRestUrls,
    bumpSync() {},
    // `device` is made further down and itself needs the store from here. The arrow function puts
    // off the lookup until a request is made, by which time `device` exists; calling it during the
    // set-up would throw.
    loadDeviceSession: () => device.loadDeviceSession(),
  })
  const { clock, store } = services
  // Device, enrolment and recovery all take their gateway from here, so their requests pass
  // through `life`. The install tag reads its id from the disk and so stays the same after a
  // restart.
  const here = {
    ...living(createAccountGateway(store), life),
    ...clock,
    ...createInstallTag({ getInstallDeviceId: async () => disk.installId }),
    ...createRemarkKey(secure),
    deviceLabel: () => 'desk',
    deviceFormFactor: () => 'DEVICE_FORM_FACTOR_DESKTOP',
  }
  const device = createInstalledDevice({ ...here, storage: createDeviceStorage(kv, secure), log })
  const enrollment = createDeviceEnrollment(here)
  const threshold = createThresholdClient(services.json)
  const recovery = createRecovery({
    ...here,
    ...device,
    ...enrollment,
    buildOidcGate: threshold.buildOidcGate,
    buildWeb3Gate: threshold.buildWeb3Gate,
    recoverSharesOidc: threshold.recoverSharesOidc,
    recoverSharesWeb3: threshold.recoverSharesWeb3,
    THRESHOLD_NODES: net.services.thresholdNodes,
    THRESHOLD_META: net.services.thresholdMeta,
    // The nodes of the test network are used as configured, with no lookup.
    resolveThresholdNodes: async (configured) => configured,
    t: (text) => text,
  })
  const wallet = createWalletIdentity({
    ...createAccountSettings({ ...here, ...createSettingsGateway(store) }),
    kvGet: kv.get,
    kvSet: kv.set,
    kvRemove: kv.remove,
  })
  const signIns = createSignIns({ ...clock, kv, device, remarkKey: here, wallet })

  const { timeoutMs } = options
  const { relayPeer: peer } = net.services
  // A transport that was passed in is used as it is, and `timeoutMs` then has no effect. It is
  // disconnected at the end of the test all the same.
  const waku = options.waku ?? createDesktopWaku({ secureStorage: secure, peer, timeoutMs })
  onTestFinished(waku.disconnect)
  const transport = async () => {
    await waku.connect()
    return waku
  }

  /** Takes the device into use, and signs its account in. */
  async function enter(session: DeviceSession, identity: SavedIdentity): Promise<void> {
    // The session is saved before the login, so an end in between leaves a device without a
    // signed-in account, and not an account without its device.
    await device.saveDeviceSession(session, { strict: true })
    await signIns.storing(() => signIns.lifecycle.login(identity))
    await device.refreshDeviceActive()
  }

  async function signInByCode(scan: (qr: string) => unknown): Promise<DeviceSession> {
    const { did, session, identity } = await pair({ ...here, ...device, transport }, scan)
    await enter(session, { ...identity, did })
    return session
  }

  return {
    ...signIns,
    enter,
    disk,
    life,
    kv,
    secure,
    services,
    device,
    gateway: here,
    remarkKey: here,
    enrollment,
    recovery,
    wallet,
    waku,
    transport,

    /** With the account's own key, as after restoring it, and without a word in the saved accounts. */
    async enroll({ did, ik }: PhoneAccount) {
      // The session is saved whatever `publishDevice` answers, so a caller who needs the device to
      // be listed must look at `isPublished`. No login is run here.
      const { firstDevice, session } = await enrollment.buildFirstDevice(ik, did)
      const isPublished = await device.publishDevice(session, firstDevice)
      await device.saveDeviceSession(session, { strict: true })
      return { session, isPublished }
    },

    /** The account's phone scans the code that this installation shows. */
    signIn: (account: PhoneAccount) => signInByCode((qr) => net.phone.endorse(account, qr)),
    signInByCode,
  }
}
