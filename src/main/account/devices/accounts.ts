import {
  AUTH_SESSION_KEY,
  accountsPort,
  createAccountLifecycle,
  createAccounts,
  type IdentityContext,
  type RemovalResult,
  type SavedIdentity,
  type SignOutResult,
  type SwitchResult,
} from '@quorl/app-core/domains/identity/accounts'
import type { DeviceSessionManager, RemarkKeyStore } from '@quorl/app-core/domains/identity/device'
import { createWalletIdentity } from '@quorl/app-core/domains/identity/recovery'
import { createAccountSettings } from '@quorl/app-core/domains/identity/settings'
import type { AccountGateway, SettingsGateway } from '@quorl/app-core/gateways'
import { type ActiveCorePorts, activate, deactivate, didKey, isValidDid } from '@quorl/app-core/lib'
import type { Kv } from '@quorl/app-core/storage'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { type AccountCleanupPorts, createDesktopAccountCleanup } from './cleanup.ts'
import { createDeviceRemoval } from './device-removal.ts'
import { PASSIVE_PORTS } from './lifecycle-ports.ts'
import { noteSignIn, requireWrites } from './persistence.ts'
import { createSavedDevices, type DeviceBinding } from './saved-devices.ts'

export interface DesktopAccountPorts
  extends Pick<AccountGateway, 'storeGetAccountIK'>,
    SettingsGateway,
    Pick<RemarkKeyStore, 'loadRemarkPdk'>,
    Pick<
      AccountCleanupPorts,
      'secureStorage' | 'createSqlDriver' | 'removeFiles' | 'clearRemarkPdk'
    > {
  readonly context: IdentityContext
  readonly kv: Kv
  readonly device: DeviceSessionManager
  /** What the gateways read of a running core, for the times when there is none. */
  readonly environment: ActiveCorePorts
  serverTimeNow(): number
}

/** What the operation that is running wants to hear of, and whom it concerns. */
interface Operation {
  onWrite?(key: string, write: Promise<void>): void
  onSelected?(did: string): void
  readonly signingOut?: string
}

const isSame = (a: string, b: string | undefined): boolean =>
  b !== undefined && didKey(a) === didKey(b)

export type DesktopAccountLifecycle = ReturnType<typeof createDesktopAccountLifecycle>

/**
 * The accounts of this installation. An account comes back only with a device that its store still
 * knows, and nothing counts as done before it is on the disk. Callers run one operation at a time.
 */
export function createDesktopAccountLifecycle(ports: DesktopAccountPorts) {
  const { context, kv, device, serverTimeNow } = ports
  const accounts = createAccounts({ kvGet: kv.get, kvSet: kv.set, context })
  const wallet = createWalletIdentity({
    ...createAccountSettings(ports),
    kvGet: kv.get,
    kvSet: kv.set,
    kvRemove: kv.remove,
  })
  const cleanup = createDesktopAccountCleanup({ ...ports, ...wallet })
  const devices = createSavedDevices(device, ports)
  const removal = createDeviceRemoval(kv, cleanup.forgetRemovedDevice)
  let operation: Operation = {}

  async function during<T>(next: Operation, run: () => Promise<T>): Promise<T> {
    operation = next
    try {
      return await run()
    } finally {
      operation = {}
    }
  }

  /** Lets a step of a transition ask the stores, although no core is running then. */
  async function betweenCores<T>(run: () => Promise<T>): Promise<T> {
    activate(ports, ports.environment)
    try {
      return await run()
    } finally {
      deactivate(ports)
    }
  }

  const core = createAccountLifecycle(context, {
    ...PASSIVE_PORTS,
    ...cleanup.hooks,
    serverTimeNow,
    chatOwnerDid: context.currentIdentity,
    kv: {
      ...kv,
      set(key, value) {
        const write = kv.set(key, value)
        operation.onWrite?.(key, write)
        return write
      },
    },
    accounts: {
      ...accountsPort(accounts),
      remove(did) {
        // A sign-out has passed over the others, perhaps only for now; a removal goes on below.
        if (isSame(did, operation.signingOut)) accounts.removeAccount(did)
      },
    },
    deviceSession: {
      activate: activateSaved,
      suspend: device.suspendDeviceSessionForDid,
      deactivate: device.deactivateDeviceSession,
      clearForDid: cleanup.clearDevice,
    },
    wallet: {
      remember: wallet.rememberWalletCreationChain,
      syncCreationChain: wallet.syncWalletCreationChain,
    },
  })

  /** Only a sign-out asks the store here: a switch has asked already, and a start works offline. */
  async function isUsable(did: string): Promise<boolean> {
    if (operation.signingOut === undefined) return (await devices.find(did)) !== null
    const binding = await devices.check(did)
    return binding !== null && binding !== 'unconfirmed' && devices.isStill(binding)
  }

  async function activateSaved(did: string): Promise<boolean> {
    if (!(await isUsable(did)) || !(await device.activateDeviceSession(did))) return false
    operation.onSelected?.(did)
    return true
  }

  /**
   * The core signs in at once and stores that in the background, the flag last. This waits for those
   * writes, and fails with them.
   */
  async function storing<T>(signIn: () => T | Promise<T>, isSignedIn: (result: T) => boolean) {
    const writes: Promise<void>[] = []
    const last = Promise.withResolvers<void>()
    const onWrite = (key: string, write: Promise<void>) => {
      writes.push(write)
      if (key === AUTH_SESSION_KEY) last.resolve()
    }
    return during({ onWrite }, async () => {
      const result = await signIn()
      if (isSignedIn(result)) {
        await last.promise
        await requireWrites([...writes, accounts.flushAccounts()])
      }
      return result
    })
  }

  /** A step of a transition. `known` is what `checkSavedDevice` answered before that began. */
  async function switchIdentity(did: string, known?: DeviceBinding): Promise<SwitchResult> {
    const { loggedIn, did: current } = context.auth()
    if (loggedIn && isSame(did, current)) return 'same'
    const binding = known ?? (await betweenCores(() => devices.check(did)))
    if (binding === null || binding === 'unconfirmed') return 'no-session'
    await devices.assertStill(binding)
    return storing(
      () => core.switchIdentity(did),
      (result) => result === 'ok',
    )
  }

  async function selectAnother(left: string): Promise<string | null> {
    for (const { did } of accounts.listAccounts()) {
      if (isSame(did, left)) continue
      const result = await switchIdentity(did)
      if (result === 'ok') return did
      if (result !== 'no-session') throw new DesktopSessionError('ERR_IDENTITY_SWITCH')
    }
    return null
  }

  return {
    context,
    listAccounts: accounts.listAccounts,
    hasSavedDevice: async (did: string): Promise<boolean> => (await devices.find(did)) !== null,
    checkSavedDevice: devices.check,
    switchIdentity,
    refreshWalletCreationChain: core.refreshWalletCreationChain,
    removedDevice: removal.removedDevice,
    flagDeviceRemoval: removal.flagDeviceRemoval,
    clearRemovedSession: removal.clearRemovedSession,

    /** Answers the account to begin with. */
    async restore(): Promise<string | null> {
      await removal.restore()
      if (removal.removedDevice() !== null) {
        await accounts.hydrateAccounts(null)
        return null
      }
      let selected: string | null = null
      const onSelected = (did: string) => {
        selected = did
      }
      await during({ onSelected }, core.hydrateAuth)
      return selected
    },

    async login(saved: SavedIdentity): Promise<void> {
      await storing(
        () => core.login(saved),
        () => true,
      )
    },

    /** The function given back undoes whatever has become of the sign-in by then. */
    async beforeLogin(did: string): Promise<() => Promise<void>> {
      if (!isValidDid(did)) throw new DesktopSessionError('ERR_IDENTITY_MISMATCH')
      return noteSignIn(context, kv, accounts)
    },

    /** Goes on with the next saved account whose device the store confirms, if there is one. */
    async signOut(onSelected?: (did: string) => void): Promise<SignOutResult> {
      const writes: Promise<void>[] = []
      const onWrite = (_key: string, write: Promise<void>) => void writes.push(write)
      const signingOut = context.auth().did
      return during({ onWrite, onSelected, signingOut }, async () => {
        const result = await betweenCores(core.signOutCurrentIdentity)
        await requireWrites(writes)
        return result
      })
    },

    /** Once the user has seen that this device was removed. */
    async selectAfterDeviceRemoval(): Promise<string | null> {
      const removed = removal.removedDevice()
      if (removed === null) throw new DesktopSessionError('ERR_STALE_SESSION')
      await removal.clearRemovedSession(removed)
      const selected = await selectAnother(removed)
      await removal.confirm()
      return selected
    },

    /** One that is not signed in. It stays saved until nothing of it is left. */
    async removeIdentity(did: string): Promise<RemovalResult> {
      const account = accounts.listAccounts().find((saved) => isSame(saved.did, did))
      if (!account) return 'unknown'
      const { loggedIn, did: current } = context.auth()
      if (loggedIn && isSame(did, current)) throw new DesktopSessionError('ERR_ACCOUNT_CURRENT')
      const result = await cleanup.run(account.did, () => core.removeIdentity(account.did))
      if (result !== 'ok') return result
      const saved = await accounts.readAccounts()
      await accounts.replaceAccounts(saved.filter((other) => !isSame(other.did, did)))
      return 'ok'
    },
  }
}
