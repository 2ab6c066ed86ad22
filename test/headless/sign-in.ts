/*
 * Builds the account lifecycle of app-core from the given storage, device, remark-key and wallet
 * services, and fills several other ports with functions that do nothing. The `kv` port is wrapped
 * so that writing the auth session key settles the shared promise `stored`. `storing` renews that
 * promise before it runs a sign-in and waits for it afterwards, so calls to `storing` must not
 * overlap.
 */
import {
  type AccountLifecyclePorts,
  AUTH_SESSION_KEY,
  accountsPort,
  createAccountLifecycle,
  createAccounts,
  createIdentityContext,
  createTwoFactor,
} from '@quorl/app-core/domains/identity/accounts'
import type { DeviceSessionManager, RemarkKeyStore } from '@quorl/app-core/domains/identity/device'
import type { WalletIdentity } from '@quorl/app-core/domains/identity/recovery'
import type { Kv } from '@quorl/app-core/storage'
import { PASSIVE_PORTS } from '../../src/main/account/devices/lifecycle-ports.ts'

interface Services {
  readonly kv: Kv
  readonly device: DeviceSessionManager
  readonly remarkKey: RemarkKeyStore
  readonly wallet: WalletIdentity
  serverTimeNow(): number
}

const nothing = () => {}
const done = async () => {}

/** The core's lifecycle, able to remove and revoke the signed-in account too, which the desktop's is not. */
export function createSignIns({ kv, device, remarkKey, wallet, serverTimeNow }: Services) {
  const context = createIdentityContext()
  // Takes the plain `kv`, so what the accounts write does not settle `stored`.
  const accounts = createAccounts({ kvGet: kv.get, kvSet: kv.set, context })
  let stored = Promise.withResolvers<void>()

  const ports: AccountLifecyclePorts = {
    ...PASSIVE_PORTS,
    kv: {
      ...kv,
      async set(key, value) {
        // The write comes first, so `stored` settles only once the session is in the store. If the
        // write fails, the caller gets the error and `stored` stays pending.
        await kv.set(key, value)
        if (key === AUTH_SESSION_KEY) stored.resolve()
      },
    },
    accounts: accountsPort(accounts),
    deviceSession: {
      activate: device.activateDeviceSession,
      suspend: device.suspendDeviceSessionForDid,
      deactivate: device.deactivateDeviceSession,
      clearForDid: device.clearDeviceSessionForDid,
    },
    secrets: {
      clearRemarkPdk: remarkKey.clearRemarkPdk,
      clearTwoFactor: createTwoFactor(kv).clearTwoFactor,
      clearWalletIdentity: wallet.clearWalletIdentity,
      clearPrivacyLeaves: done,
      clearGroupKeyRing: done,
      clearGk: done,
      clearPrivacyInviteVer: done,
    },
    wallet: {
      remember: wallet.rememberWalletCreationChain,
      syncCreationChain: wallet.syncWalletCreationChain,
    },
    serverTimeNow,
    chatOwnerDid: context.currentIdentity,
    clearRevokedSessionState: nothing,
    clearCurrentSessionState: nothing,
    clearAccountScopedMemory: nothing,
    localAccountDataLoad: done,
    listGroupIds: async () => [],
    clearCursors: done,
    deleteAccountDb: done,
    removeAvatarFiles: done,
  }
  const lifecycle = createAccountLifecycle(context, ports)

  return {
    context,
    accounts,
    lifecycle,

    /** Completes when a restart would find the account that `begin` signs in. */
    async storing<T>(begin: () => T): Promise<Awaited<T>> {
      // Renewed before `begin` runs, since a promise that an earlier sign-in resolved would let
      // this one through at once. If `begin` fails, its error is passed on without waiting.
      stored = Promise.withResolvers()
      const result = await begin()
      await stored.promise
      await accounts.flushAccounts()
      return result
    },
  }
}
