/*
 * Declares what the account lifecycle needs from the rest of the program: storage, the saved
 * accounts, device sessions, push, wallet and the clearing of an account's data. The lifecycle
 * reaches these things through the ports alone, which lets its tests replace each of them.
 * `accountsPort` fits the saved accounts to their part of the interface.
 */
import type { WalletCreationChain } from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'
import type { ClearOptions } from '../device/index.ts'
import type { SavedAccounts } from './saved-accounts.ts'
import type { SavedIdentity } from './saved-identity.ts'

/** Each of these deletes one thing that is stored for an account. */
export interface AccountSecrets {
  clearRemarkPdk(did: string): Promise<void>
  clearWalletIdentity(did: string): Promise<void>
  clearTwoFactor(did: string): Promise<void>
  clearPrivacyLeaves(did: string): Promise<void>
  /**
   * This one and the next two work on a single group, so a removal calls them for each id that
   * `listGroupIds` returns.
   */
  clearGroupKeyRing(did: string, groupId: string): Promise<void>
  clearGk(did: string, groupId: string): Promise<void>
  clearPrivacyInviteVer(did: string, groupId: string): Promise<void>
}

export interface AccountLifecyclePorts {
  readonly kv: Pick<Kv, 'get' | 'set' | 'remove'>
  readonly accounts: {
    list(): readonly SavedIdentity[]
    upsert(account: SavedIdentity): void
    remove(did: string): void
    /**
     * Null when no other account is saved.
     */
    firstOtherThan(did: string): SavedIdentity | null
    hydrate(current: SavedIdentity | null): Promise<unknown>
    /**
     * `upsert` and `remove` return no promise, so this is what a caller can wait for.
     */
    flush(): Promise<void>
  }
  readonly deviceSession: {
    /**
     * Answers false when the device cannot be used; the caller must then not go on to sign the
     * account in, except when restoring it at the start.
     */
    activate(did: string): Promise<boolean>
    suspend(did: string): Promise<void>
    /**
     * Takes no account: it is also called when it is unknown whose device was left in use.
     */
    deactivate(): Promise<void>
    clearForDid(did: string, options?: ClearOptions): Promise<void>
  }
  /** The registration for push messages. `unbind` answers "retry" while it is still in place. */
  readonly push: {
    unbind(did: string): Promise<string>
    /**
     * Also called for the old account, when a switch fails after its push has been released.
     */
    bind(did: string): Promise<void>
    clearNotifications(): Promise<void>
  }
  readonly secrets: AccountSecrets
  readonly wallet: {
    remember(did: string, chain: WalletCreationChain): Promise<void>
    /**
     * The chain arrives through `apply`, possibly after another account has signed in, and must
     * then be dropped.
     */
    syncCreationChain(
      did: string,
      known: WalletCreationChain | undefined,
      apply: (chain: WalletCreationChain) => void,
      isActive: () => boolean,
    ): Promise<void>
  }
  readonly telemetry: {
    /**
     * Passes on the result of `run`, which the lifecycle goes on to use.
     */
    timed<T>(phase: string, run: () => Promise<T>): Promise<T>
    markHydrateSub(name: string, ms: number): void
  }
  serverTimeNow(): number

  /** Whose messages are running. */
  chatOwnerDid(): string | null
  loadAccountData(did: string): void
  restoreAccountData(did: string): void
  resetSyncStatus(): void
  stopOutbox(): void
  clearSessionState(): void

  /** From here on, only for removing and revoking accounts. */
  clearRevokedSessionState(): void
  clearCurrentSessionState(): void
  /**
   * Runs synchronously and may throw. A removal stops at that, before the account's device is
   * cleared.
   */
  clearAccountScopedMemory(did: string): void
  localAccountDataLoad(): Promise<unknown>
  listGroupIds(did: string): Promise<readonly string[]>
  clearCursors(did: string): Promise<void>
  deleteAccountDb(did: string): Promise<void>
  removeAvatarFiles(did: string): Promise<void>
}

/**
 * The functions are passed on detached from `saved`, so they must not rely on `this`.
 */
export const accountsPort = (saved: SavedAccounts): AccountLifecyclePorts['accounts'] => ({
  list: saved.listAccounts,
  upsert: saved.upsertAccount,
  remove: saved.removeAccount,
  firstOtherThan: saved.firstOtherThan,
  hydrate: saved.hydrateAccounts,
  flush: saved.flushAccounts,
})
