import type { AccountLifecyclePorts } from '@quorl/app-core/domains/identity/accounts'
import type { ClearOptions } from '@quorl/app-core/domains/identity/device'
import type { Kv } from '@quorl/app-core/storage'

/** Removes every local trace of an account: all of it, or the account stays saved. */
export interface AccountCleanup {
  run<T>(did: string, removal: () => Promise<T>): Promise<T>
  /** Throws once a step of the running removal has failed. */
  assertComplete(): void
  /** Notes whose ratchet sessions are still to be removed, by the device's identity key. */
  rememberRemovedDevice(did: string, ikPub: string): Promise<void>
  forgetRemovedDevice(did: string): Promise<void>
  clearDevice(did: string): Promise<void>
  readonly hooks: Pick<
    AccountLifecyclePorts,
    'secrets' | 'clearAccountScopedMemory' | 'listGroupIds' | 'clearCursors' | 'deleteAccountDb'
  >
}

export type CleanupFactory = (
  kv: Kv,
  clearWalletIdentity: (did: string) => Promise<void>,
  clearDevice: (did: string, beforeRemove?: ClearOptions['beforeRemove']) => Promise<void>,
) => AccountCleanup
