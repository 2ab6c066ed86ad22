/*
 * Builds a cleanup factory for tests in which the device, wallet identity, data key and database
 * are really cleared, while the other steps do nothing. Later spreads win: real hooks replace
 * those of `NO_CLEANUP`, and `changed` replaces whole members, so a `hooks` given there drops all
 * the hooks built here.
 */
import { createRemarkKey } from '@quorl/app-core/domains/identity/device'
import { didKey } from '@quorl/app-core/lib'
import { createAccountDb } from '@quorl/persistence/database'
import type { MachinePorts } from '../../../../../test/headless/windowless.ts'
import type { AccountCleanup, CleanupFactory } from '../cleanup.ts'
import { NO_CLEANUP } from '../lifecycle-ports.ts'

/** Removes an account that has no messages: its device, its data key and its empty database. */
export const cleanupOn =
  (
    { storage, createSqlDriver }: MachinePorts,
    changed: Partial<AccountCleanup> = {},
  ): CleanupFactory =>
  (_kv, clearWalletIdentity, clearDevice) => ({
    // Starts the removal at once and returns its promise, so its failure reaches the caller.
    run: (_did, removal) => removal(),
    assertComplete() {},
    rememberRemovedDevice: async () => {},
    forgetRemovedDevice: clearDevice,
    clearDevice,
    hooks: {
      ...NO_CLEANUP,
      ...createAccountDb({
        driver: createSqlDriver(),
        keyStore: storage.secureStorage,
        accountId: didKey,
        migrate: async () => {},
      }),
      secrets: {
        ...NO_CLEANUP.secrets,
        ...createRemarkKey(storage.secureStorage),
        clearWalletIdentity,
      },
      clearAccountScopedMemory() {},
    },
    ...changed,
  })
