import type { SavedIdentity } from '@quorl/app-core/domains/identity/accounts'
import {
  createDeviceEnrollment,
  createRemarkKey,
  type DeviceSession,
} from '@quorl/app-core/domains/identity/device'
import {
  createRecovery,
  type IdentityRecovery,
  type RecoveredSession,
} from '@quorl/app-core/domains/identity/recovery'
import {
  createAccountGateway,
  createThresholdDiscovery,
  type ThresholdClient,
} from '@quorl/app-core/gateways'
import { DNS_RESOLVERS } from '@quorl/app-core/lib'
import type { LoginServices, SettingsAuthorization } from '../../../account/devices/index.ts'
import type { DesktopStorage } from '../../../desktop/storage/index.ts'
import type { RecoveryProfile } from './recovery-profile.ts'

/** What a restore is run with. Once the signal is aborted, it stops at its next step. */
export interface RecoveryRun {
  readonly signal: AbortSignal
  readonly verification?: {
    readonly password: string
    /** The password has opened the backup. */
    verified(): void
  }
  /** A wallet is asked for another signature, or has given it. */
  onWalletSigning?(isSigning: boolean): void
}

export interface RecoveredLogin {
  readonly identity: SavedIdentity
  readonly session: DeviceSession
}

/** Null where the login has no account. */
export type RecoveryResult = RecoveredLogin | 'need-password' | null

export interface RestoringPorts {
  readonly storage: Pick<DesktopStorage, 'secureStorage'>
  readonly login: LoginServices
  readonly profile: RecoveryProfile
  /** Of a sign-in that goes on beside a signed-in account. */
  readonly settings?: SettingsAuthorization
}

interface Restore {
  readonly run: RecoveryRun
  /** How the account signs in. */
  readonly identity: Omit<SavedIdentity, 'did'>
  /** Of a wallet that has signed already. */
  readonly wallet?: Pick<ThresholdClient, 'buildWeb3Gate' | 'recoverSharesWeb3'>
  start(recovery: IdentityRecovery, password?: string): Promise<RecoveredSession>
}

/** Opens an account's backup, and makes this installation a device of the account. */
export function createRestoring(
  { storage, login, profile, settings }: RestoringPorts,
  client: ThresholdClient,
) {
  const { config, device, installation, services } = login
  const { clock, store } = services
  const discovery = createThresholdDiscovery({ ...clock, resolvers: DNS_RESOLVERS })
  const gateway = createAccountGateway(store)
  const enrollment = createDeviceEnrollment({ ...gateway, ...clock, ...installation })
  const { cacheRemarkPdk } = createRemarkKey(storage.secureStorage)

  return async ({ run, identity, wallet = client, start }: Restore): Promise<RecoveryResult> => {
    const { signal, verification } = run

    function check(): void {
      signal.throwIfAborted()
      settings?.assertOrigin()
    }

    const checked =
      <Args extends unknown[], T>(port: (...args: Args) => Promise<T>) =>
      async (...args: Args): Promise<T> => {
        check()
        const value = await port(...args)
        check()
        return value
      }

    const recovery = createRecovery({
      THRESHOLD_NODES: profile.thresholdNodes,
      THRESHOLD_META: profile.thresholdMeta,
      resolveThresholdNodes: checked((nodes) =>
        discovery.resolveThresholdNodes(nodes, config.thresholdSrvName),
      ),
      buildOidcGate: client.buildOidcGate,
      buildWeb3Gate: checked(wallet.buildWeb3Gate),
      recoverSharesOidc: checked(client.recoverSharesOidc),
      recoverSharesWeb3: checked(wallet.recoverSharesWeb3),
      storeGetBackup: checked(gateway.storeGetBackup),
      storeDeleteBackup: checked(gateway.storeDeleteBackup),
      putPasswordHint: checked(gateway.putPasswordHint),
      // The backup is open by now, and tells whose it is.
      storeGetAccountIK: checked(async (did) => {
        settings?.assertDid(did)
        verification?.verified()
        return gateway.storeGetAccountIK(did)
      }),
      recoverSuspendedDevice: checked((did) =>
        settings ? settings.recoverDevice(did, signal) : login.recoverDevice(did),
      ),
      deviceSessionForDid: checked(device.deviceSessionForDid),
      publishDevice: checked(device.publishDevice),
      buildFirstDevice: checked(enrollment.buildFirstDevice),
      revokeSupersededDevice: checked(enrollment.revokeSupersededDevice),
      cacheRemarkPdk: checked(cacheRemarkPdk),
      t: (text) => text,
    })

    check()
    try {
      const restored = await start(recovery, verification?.password)
      check()
      if (restored === null || restored === 'revoked') return null
      const { did, session } = restored
      return { identity: { ...identity, did }, session }
    } catch (error) {
      check()
      if (error instanceof recovery.NeedPasswordError) return 'need-password'
      throw error
    }
  }
}
